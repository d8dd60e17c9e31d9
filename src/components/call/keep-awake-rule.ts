import type { CallDeviceState } from '@/services/call/device-controller';
import type { CallState } from '@/services/call/manager/call-manager-types';
import type { ConferenceState } from '@/services/conference/conference-store';

/** While people talk, or try to. A phone that only rings may go dark again. */
export const shouldKeepCallScreenAwake = (
  { phase, accepting }: Pick<CallState, 'phase' | 'accepting'>,
  { meetingId, seededFromInvite }: Pick<ConferenceState, 'meetingId' | 'seededFromInvite'>,
): boolean =>
  ['calling', 'connecting', 'connected', 'rekeying', 'ending'].includes(phase) ||
  (phase === 'ringing' && accepting !== undefined) ||
  (meetingId !== '' && !seededFromInvite);

/** Whoever shows a picture doesn't, and a call that only rings is still to be answered. */
export const isHeldToEar = (
  { phase }: Pick<CallState, 'phase'>,
  { audioOutput, cameraOn }: Pick<CallDeviceState, 'audioOutput' | 'cameraOn'>,
): boolean =>
  ['calling', 'connecting', 'connected', 'rekeying'].includes(phase) &&
  audioOutput === 'earpiece' &&
  !cameraOn;
