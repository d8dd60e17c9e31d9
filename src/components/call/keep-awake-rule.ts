import type { CallDeviceState } from '@/services/call/device-controller';
import type { CallState } from '@/services/call/manager/call-manager-types';
import type { AudioRouteSnapshot } from '@/services/conference/audio-route-controller';
import type { ConferenceState } from '@/services/conference/conference-store';

/**
 * The screen stays on during a call or meeting, and while one is being connected. While an incoming
 * call only rings, the screen may turn off.
 */
export const shouldKeepCallScreenAwake = (
  { phase, accepting }: Pick<CallState, 'phase' | 'accepting'>,
  { meetingId, seededFromInvite }: Pick<ConferenceState, 'meetingId' | 'seededFromInvite'>,
): boolean =>
  ['calling', 'connecting', 'connected', 'rekeying', 'ending'].includes(phase) ||
  (phase === 'ringing' && accepting !== undefined) ||
  (meetingId !== '' && !seededFromInvite);

/**
 * Whether the user probably holds the phone to their ear. They don't while their camera is on, or
 * before they have answered an incoming call.
 */
export const isHeldToEar = (
  { phase }: Pick<CallState, 'phase'>,
  { audioOutput, cameraOn }: Pick<CallDeviceState, 'audioOutput' | 'cameraOn'>,
): boolean =>
  ['calling', 'connecting', 'connected', 'rekeying'].includes(phase) &&
  audioOutput === 'earpiece' &&
  !cameraOn;

/** Whether the user of a group meeting probably holds the phone to their ear. */
export const isMeetingHeldToEar = (
  { members, seededFromInvite }: Pick<ConferenceState, 'members' | 'seededFromInvite'>,
  { route }: Pick<AudioRouteSnapshot, 'route'>,
): boolean =>
  route === 'earpiece' &&
  !seededFromInvite &&
  !members.some(({ isSelf, videoOn }) => isSelf && videoOn);
