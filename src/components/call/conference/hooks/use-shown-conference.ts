import { usePersonNameResolver } from '@/hooks/use-person';
import type { Did } from '@/lib/did';
import { type ConferenceState, useConference } from '@/services/conference/conference-store';
import { useConferenceAnsweredElsewhere } from '@/services/conference/invites/pending-conference-invites';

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
  const nameOf = usePersonNameResolver();
  const isElsewhere = elsewhere !== null && elsewhere.pending.invite.meetingId === meetingId;
  const isKept = isElsewhere && elsewhere.conference.meetingId === meetingId;
  return { conference: withNames(isKept ? elsewhere.conference : live, nameOf), isElsewhere };
}

/**
 * Replaces the members' names by their current ones, as some names become known only after the
 * member has joined.
 */
const withNames = (conference: ConferenceState, nameOf: (did: Did) => string): ConferenceState => ({
  ...conference,
  members: conference.members.map((member) => ({ ...member, name: nameOf(member.did) })),
});
