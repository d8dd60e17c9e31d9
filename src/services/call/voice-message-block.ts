import { useSyncExternalStore } from 'react';
import {
  type ConferenceState,
  conferenceState,
  subscribeConference,
} from '@/services/conference/conference-store';
import { type CallPhase, currentCallState, subscribeCallState } from './store/call-store';

const PHASES_WITH_SOUND: ReadonlySet<CallPhase> = new Set([
  'connecting',
  'connected',
  'rekeying',
  'ending',
]);

/** While a call or a meeting has the microphone, no voice message can be recorded or sent. */
export const voiceMessageBlocked = (phase: CallPhase, conference: ConferenceState): boolean =>
  PHASES_WITH_SOUND.has(phase) || isInMeeting(conference);

const isInMeeting = ({ meetingId, seededFromInvite, conn }: ConferenceState): boolean =>
  meetingId !== '' &&
  !seededFromInvite &&
  (conn === 'connecting' || conn === 'connected' || conn === 'reconnecting');

export const voiceMessageBlockedNow = (): boolean =>
  voiceMessageBlocked(currentCallState().phase, conferenceState());

export const useVoiceMessageBlocked = (): boolean =>
  useSyncExternalStore(subscribe, voiceMessageBlockedNow);

function subscribe(listener: () => void): () => void {
  const stops = [subscribeCallState(listener), subscribeConference(listener)];
  return () => {
    for (const stop of stops) stop();
  };
}
