import { updateGroupMeta } from '@/services/groups/normal/normal-group-service';
import { updatePrivacyGroupMeta } from '@/services/groups/privacy/privacy-group-service';
import { useAuth } from '@/state/chats';
import type { Group } from './use-group';

/** Changes the details of a group that all members see. */
export function useGroupMeta({ groupId, isPrivate }: Pick<Group, 'groupId' | 'isPrivate'>) {
  const { did } = useAuth();
  return (patch: { name: string } | { avatarRef: string }): Promise<void> =>
    isPrivate ? updatePrivacyGroupMeta(did, groupId, patch) : updateGroupMeta(groupId, patch);
}
