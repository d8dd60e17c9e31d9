/** For `boot/calls`, with which all of them are loaded. */
export { CallLayer } from './call-layer';
export { CallScreen } from './call-screen';
export { ConferenceInviteScreen } from './conference/conference-invite-screen';
export { ConferenceScreen } from './conference/conference-screen';
export { DevLiveKitScreen } from './dev/dev-livekit-screen';
export { CallInviteScreen } from './group/call-invite-screen';
export { GroupCallScreen } from './group/group-call-screen';
