import { usePersonNameResolver } from '@/hooks/use-person';
import { type Did, shortDid } from '@/lib/did';
import { NOBODY } from '@/lib/received-values';
import type { ConferenceState } from '@/services/conference/conference-store';
import { isProvenMember } from '@/services/conference/proven-members';
import { useGroupMembers } from '@/state/groups';

/**
 * Returns the function that tells how the meeting's screen shows a member. Somebody whom only the
 * meeting's server names gets no name and no picture that the user knows.
 */
export function useMemberNames(
  conference: ConferenceState,
): (did: Did) => { name: string; profileDid: Did } {
  const nameOf = usePersonNameResolver();
  const groupMembers = useGroupMembers(conference.groupId);
  return (did) =>
    isProvenMember(did, conference, groupMembers)
      ? { name: nameOf(did), profileDid: did }
      : { name: shortDid(did), profileDid: NOBODY };
}
