import type { Did } from '@/lib/did';
import { joinGroupByInvite } from '@/services/groups/normal/normal-group-service';
import { getGk } from '@/services/groups/privacy/privacy-gk';
import {
  amIStillMember,
  joinPrivacyByInvite,
} from '@/services/groups/privacy/privacy-group-service';
import { checkGroupMember, getGroup } from '@/services/groups/requests/group-requests';
import { upsertMyGroupRef } from '@/services/groups/requests/my-group-requests';
import { getPrivacyGroup } from '@/services/groups/requests/privacy-group-requests';
import { relayService } from '@/services/relay/relay-service';
import { addGroupConversation, authSnapshot, conversationIdForGroup } from '@/state/chats';
import { setGroupAvatarRef } from '@/state/group-avatars';
import { showGroupInvitePreview } from '@/state/group-invite-preview';
import { getMyGroup } from '@/state/groups';
import { markInviteCardUsed } from '@/state/invite-cards';
import { createGroupInviteJoin, type GroupInvitation } from './create-group-invite-join';
import { existingInviteConversationWith } from './invite-membership';

export const {
  prepareGroupInvite,
  prepareGroupInviteCard,
  isInviteCardInvalid,
  completeGroupInviteJoin,
} = createGroupInviteJoin({
  relayService,
  joinGroupByInvite,
  joinPrivacyByInvite,
  getGroup,
  upsertMyGroupRef,
  getPrivacyGroup,
  markInviteCardUsed,
  setGroupAvatarRef,
  showPreview: showGroupInvitePreview,
});

export const existingInviteConversation = (
  invitation: GroupInvitation,
  did: Did,
): Promise<string | undefined> =>
  existingInviteConversationWith(
    {
      checkGroupMember,
      getGk,
      amIStillMember,
      getMyGroup,
      authSnapshot,
      conversationIdForGroup,
      addGroupConversation,
    },
    invitation,
    did,
  );
