import { useSyncExternalStore } from 'react';
import {
  type ConferenceState,
  conferenceState,
  subscribeConference,
} from '@/services/conference/conference-store';
import { currentCallState, subscribeCallState } from './device-store/call-store';
import type { CallPhase, CallState } from './manager/call-manager-types';

const PHASES_WITH_SOUND: ReadonlySet<CallPhase> = new Set(['connecting', 'connected', 'rekeying']);

type Call = Pick<CallState, 'phase' | 'connectedAt'>;

type Meeting = Pick<ConferenceState, 'meetingId' | 'seededFromInvite' | 'conn'>;

/**
 * No voice message can be recorded during a call or a meeting. One that only rings doesn't count.
 */
export const voiceMessageBlocked = (call: Call, meeting: Meeting): boolean =>
  hasSound(call) || isInMeeting(meeting);

/**
 * Whether the two people can talk or are being connected. A call that ends unanswered must not
 * cancel a voice message that is being recorded.
 */
const hasSound = ({ phase, connectedAt }: Call): boolean =>
  PHASES_WITH_SOUND.has(phase) || (phase === 'ending' && connectedAt !== undefined);

const isInMeeting = ({ meetingId, seededFromInvite, conn }: Meeting): boolean =>
  meetingId !== '' &&
  !seededFromInvite &&
  (conn === 'connecting' || conn === 'connected' || conn === 'reconnecting');

export const voiceMessageBlockedNow = (): boolean =>
  voiceMessageBlocked(currentCallState(), conferenceState());

export const useVoiceMessageBlocked = (): boolean =>
  useSyncExternalStore(subscribe, voiceMessageBlockedNow);

function subscribe(listener: () => void): () => void {
  const stops = [subscribeCallState(listener), subscribeConference(listener)];
  return () => {
    for (const stop of stops) stop();
  };
}
