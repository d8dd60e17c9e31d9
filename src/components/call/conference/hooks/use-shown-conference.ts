import { type ConferenceState, useConference } from '@/services/conference/conference-store';
import { useConferenceAnsweredElsewhere } from '@/services/conference/invites/pending-conference-invites';

export interface ShownConference {
  conference: ConferenceState;
  /** Another device of this user has joined it. The screen then shows it as it was, and closes. */
  isElsewhere: boolean;
}

/** The meeting that the screen was opened for. */
export function useShownConference(meetingId: string | undefined): ShownConference {
  const live = useConference();
  const elsewhere = useConferenceAnsweredElsewhere();
  if (!elsewhere || elsewhere.pending.invite.meetingId !== meetingId) {
    return { conference: live, isElsewhere: false };
  }
  const before = elsewhere.conference;
  return { conference: before.meetingId === meetingId ? before : live, isElsewhere: true };
}
