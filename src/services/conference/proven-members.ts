import { bodyOf, type Did } from '@/lib/did';
import type { GroupMember } from '@/services/groups/requests/group-types';
import { memberIn } from '@/services/relay/groups/group-members';
import type { ConferenceState } from './conference-store';

type Meeting = Pick<ConferenceState, 'members' | 'inviterDid' | 'invited'>;

/**
 * Whether more than the meeting's server says that this person belongs to the meeting: they have
 * invited this user or were invited by them, or are in the meeting's group. Whoever invites chooses
 * the server, which may list anybody. So only these people are shown by name and picture.
 */
export const isProvenMember = (
  did: Did,
  { members, inviterDid, invited }: Meeting,
  groupMembers: readonly GroupMember[],
): boolean =>
  members.some((member) => member.isSelf && member.did === did) ||
  [inviterDid, ...invited].some((proven) => bodyOf(proven) === bodyOf(did)) ||
  memberIn(groupMembers, did)?.status === 'active';
