/**
 * The screens of calls and meetings, as one file for the browser: what several such files share would
 * be loaded with the first page.
 */
export { CallLayer } from './call-layer';
export { CallScreen } from './call-screen';
export { ConferenceInviteScreen } from './conference/conference-invite-screen';
export { ConferenceScreen } from './conference/conference-screen';
export { DevLiveKitScreen } from './dev/dev-livekit-screen';
export { CallInviteScreen } from './group/call-invite-screen';
export { GroupCallScreen } from './group/group-call-screen';
