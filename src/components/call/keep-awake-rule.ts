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
