import { useAuth } from '@/state/chats';
import { useGroupMembers } from '@/state/groups';
import { usePrivacyMemberCount } from '@/state/privacy-member-count';
import type { Group } from './use-group';

/** 0 for those who aren't among them. */
export function useMemberCount({ groupId, isPrivate, isMember }: Group): number {
  const { did } = useAuth();
  const members = useGroupMembers(isMember && !isPrivate ? groupId : '');
  const privateCount = usePrivacyMemberCount(did, groupId, isMember && isPrivate);
  return isPrivate ? privateCount : members.filter(({ status }) => status === 'active').length;
}
