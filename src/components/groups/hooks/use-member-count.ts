import { useAuth } from '@/state/chats';
import { useGroupMembers } from '@/state/groups';
import { usePrivacyMemberCount } from '@/state/privacy-member-count';
import type { Group } from './use-group';

/** Number of members. 0 until it is known, and if the user isn't a member. */
export function useMemberCount({ groupId, isPrivate, isMember }: Group): number {
  const { did } = useAuth();
  const members = useGroupMembers(isMember && !isPrivate ? groupId : '');
  const privateCount = usePrivacyMemberCount(did, groupId, isMember && isPrivate);
  return isPrivate ? privateCount : members.filter(({ status }) => status === 'active').length;
}
