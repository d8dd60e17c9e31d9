import { usePersonNameResolver } from '@/hooks/use-person';
import type { Did } from '@/lib/did';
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
  const nameOf = usePersonNameResolver();
  const isElsewhere = elsewhere !== null && elsewhere.pending.invite.meetingId === meetingId;
  const isKept = isElsewhere && elsewhere.conference.meetingId === meetingId;
  return { conference: withNames(isKept ? elsewhere.conference : live, nameOf), isElsewhere };
}

/** As people are called now: of many a name becomes known only after they have come. */
const withNames = (conference: ConferenceState, nameOf: (did: Did) => string): ConferenceState => ({
  ...conference,
  members: conference.members.map((member) => ({ ...member, name: nameOf(member.did) })),
});
