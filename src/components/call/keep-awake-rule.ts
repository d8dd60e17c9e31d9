import type { CallDeviceState } from '@/services/call/device-controller';
import type { CallState } from '@/services/call/manager/call-manager-types';
import type { ConferenceState } from '@/services/conference/conference-store';

/**
 * The screen stays on while a call is connected or being connected. While a call only rings, the
 * screen may turn off.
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
 * while a call still rings.
 */
export const isHeldToEar = (
  { phase }: Pick<CallState, 'phase'>,
  { audioOutput, cameraOn }: Pick<CallDeviceState, 'audioOutput' | 'cameraOn'>,
): boolean =>
  ['calling', 'connecting', 'connected', 'rekeying'].includes(phase) &&
  audioOutput === 'earpiece' &&
  !cameraOn;
