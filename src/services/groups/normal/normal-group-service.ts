import { nameForOthers } from '@/services/contacts/peer-profiles';
import { noteLeave } from '@/services/groups/privacy/privacy-group-service';
import { NORMAL_GROUP_LEFT } from '@/services/groups/privacy/privacy-leave';
import * as chats from '@/state/chats';
import { setGroupAvatarRef } from '@/state/group-avatars';
import { setGroupInviteExpiry } from '@/state/group-invites';
import { groupsStore } from '@/state/groups';
import { settlePendingInviteApplication } from '@/state/invite-cards';
import { createNormalGroupService } from './create-normal-group-service';

export const {
  createGroup,
  leaveGroup,
  dissolveGroup,
  updateGroupMeta,
  ensureInvite,
  regenerateInvite,
  joinGroupByInvite,
  applyToJoin,
  confirmInviteApplication,
  listGroupApplications,
  resolveGroupApplication,
  addGroupMembers,
  removeGroupMember,
  setGroupMuteAll,
  setGroupMuteMember,
  refreshGroupLook,
  refreshGroupState,
} = createNormalGroupService({
  authSnapshot: chats.authSnapshot,
  groups: groupsStore,
  chats,
  inviteState: { setGroupInviteExpiry, settlePendingInviteApplication },
  nameForOthers,
  setGroupAvatarRef,
  noteLeave: (did, groupId) => noteLeave(did, groupId, NORMAL_GROUP_LEFT),
  // The relay service is imported only when it is needed, because it imports this module itself.
  async readToEnd(groupId) {
    const { relayService } = await import('@/services/relay/relay-service');
    await relayService.readToEnd(groupId);
  },
});
