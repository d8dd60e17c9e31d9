import { type ConferenceState, useConference } from '@/services/conference/conference-store';
import { useConferenceAnsweredElsewhere } from '@/services/conference/invites/pending-conference-invites';
import { useMemberNames } from './use-member-names';

export interface ShownConference {
  conference: ConferenceState;
  /**
   * Whether another device of this user has joined the meeting. The screen then shows the meeting's
   * last state for a moment, and closes.
   */
  isElsewhere: boolean;
}

/** The state of the meeting that the screen was opened for. */
export function useShownConference(meetingId: string | undefined): ShownConference {
  const live = useConference();
  const elsewhere = useConferenceAnsweredElsewhere();
  const isElsewhere = elsewhere !== null && elsewhere.pending.invite.meetingId === meetingId;
  const isKept = isElsewhere && elsewhere.conference.meetingId === meetingId;
  const conference = isKept ? elsewhere.conference : live;
  return { conference: withNames(conference, useMemberNames(conference)), isElsewhere };
}

/**
 * Replaces the members' names by their current ones, as some names become known only after the
 * member has joined.
 */
const withNames = (
  conference: ConferenceState,
  look: ReturnType<typeof useMemberNames>,
): ConferenceState => ({
  ...conference,
  members: conference.members.map((member) => ({ ...member, ...look(member.did) })),
});
