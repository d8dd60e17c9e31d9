import { createSnapshot } from '@/lib/snapshot';

// Meetings are not available yet: there is none.

export interface ConferenceState {
  /** Empty without a meeting. */
  meetingId: string;
  /** It only stands for an invitation that wasn't accepted. */
  seededFromInvite: boolean;
  conn: 'idle' | 'connecting' | 'connected' | 'reconnecting';
}

const conference = createSnapshot<ConferenceState>({
  meetingId: '',
  seededFromInvite: false,
  conn: 'idle',
});

export const conferenceState = conference.get;
export const subscribeConference = conference.subscribe;
