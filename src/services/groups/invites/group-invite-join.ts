import type { Did } from '@/lib/did';
import { joinGroupByInvite } from '@/services/groups/normal/normal-group-service';
import { getGk } from '@/services/groups/privacy/privacy-gk';
import {
  amIStillMember,
  joinPrivacyByInvite,
} from '@/services/groups/privacy/privacy-group-service';
import {
  checkGroupMember,
  getGroup,
  upsertMyGroupRef,
} from '@/services/groups/requests/group-requests';
import { getPrivacyGroup } from '@/services/groups/requests/privacy-group-requests';
import { addGroupConversation, authSnapshot, conversationIdForGroup } from '@/state/chats';
import { setGroupAvatarRef } from '@/state/group-avatars';
import { showGroupInvitePreview } from '@/state/group-invite-preview';
import { markInviteCardUsed } from '@/state/invite-cards';
import { createGroupInviteJoin, type GroupInvitation } from './create-group-invite-join';
import { existingInviteConversationWith } from './invite-membership';

export type { GroupInvitation, InvitePrepareOutcome } from './create-group-invite-join';
export { isInviteInvalidError, isInviteRevokedError } from './invite-errors';
export { isMemberForInviteCard } from './invite-membership';

/** The relay service takes no part yet, as nobody can join a group. */
const withoutRelay = async (): Promise<void> => {};

export const {
  prepareGroupInvite,
  prepareGroupInviteCard,
  isInviteCardInvalid,
  completeGroupInviteJoin,
} = createGroupInviteJoin({
  relayService: {
    onPrivacyGroupJoined: withoutRelay,
    onGroupJoined: withoutRelay,
    sendMyGroupsSyncNotice: withoutRelay,
  },
  ...{ joinGroupByInvite, joinPrivacyByInvite, getGroup, upsertMyGroupRef, getPrivacyGroup },
  ...{ markInviteCardUsed, setGroupAvatarRef },
  showPreview: showGroupInvitePreview,
});

export const existingInviteConversation = (
  invitation: GroupInvitation,
  did: Did,
): Promise<string | undefined> =>
  existingInviteConversationWith(
    {
      ...{ checkGroupMember, getGk, amIStillMember },
      ...{ authSnapshot, conversationIdForGroup, addGroupConversation },
    },
    invitation,
    did,
  );
