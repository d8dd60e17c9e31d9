import * as chats from '@/state/chats';
import { setGroupAvatarRef } from '@/state/group-avatars';
import { groupsStore } from '@/state/groups';
import { createPrivacyGroupService } from './create-privacy-group-service';

export const {
  createPrivacyGroup,
  joinPrivacyByInvite,
  leavePrivacyGroupFlow,
  dissolvePrivacyGroupFlow,
  amIStillMember,
  refreshPrivacyGroupState,
  updatePrivacyGroupMeta,
  applyPrivacyLeave,
  flushPrivacyLeaves,
  noteLeave,
  restoreMyPrivacyGroups,
  restorePrivacyKeys,
  verifyPrivacyMembership,
} = createPrivacyGroupService({
  authSnapshot: chats.authSnapshot,
  groups: groupsStore,
  chats,
  setGroupAvatarRef,
  // The relay service is imported only when it is needed, because it imports this module itself.
  async notifyPrivacyLeave(did, groupId, admissionId) {
    const { relayService } = await import('@/services/relay/relay-service');
    await relayService.sendPrivacyLeave(did, groupId, admissionId);
  },
  async readToEnd(groupId) {
    const { relayService } = await import('@/services/relay/relay-service');
    await relayService.readToEnd(groupId);
  },
});
