import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import type { uploadAvatar } from '@/services/avatar/avatar-media';
import type { AvatarRef } from '@/services/avatar/avatar-ref';
import type { relayService } from '@/services/relay/relay-service';
import { creationLine } from './normal/create-normal-group-service';
import type { createGroup } from './normal/normal-group-service';
import type { createPrivacyGroup } from './privacy/privacy-group-service';

export interface GroupForm {
  isPrivate: boolean;
  ownerDid: Did;
  name: string;
  /** The group's id. If an attempt fails, pass the same id again to continue it. */
  groupId: string;
  /** Ignored for private groups, whose members join by the group's link. */
  memberDids?: readonly Did[];
  /** The local file of the group's picture. */
  avatarUri?: string;
}

interface GroupFormPorts {
  groups: {
    createGroup: typeof createGroup;
    createPrivacyGroup: typeof createPrivacyGroup;
  };
  chats: {
    addGroupConversation(groupId: string, name: string): string;
    broadcastGroupSystemMessage(groupId: string, text: string): void;
  };
  avatars: {
    uploadAvatar: typeof uploadAvatar;
    setGroupAvatar(groupId: string, uri: string): void;
  };
  relay: Pick<typeof relayService, 'distributeGroupKey' | 'sendMyGroupsSyncNotice'>;
}

/**
 * Creates a group from the form that the user has filled in:
 *
 *     picture ........ is uploaded; if that fails, the group has none
 *     group .......... is created at its store; only this step can make the whole fail
 *     this device .... gets the picture and the conversation
 *     members ........ get a line in the chat and the group key, in the background
 *     own devices .... are told that there is a new group, in the background
 */
export function createGroupForm({ groups, chats, avatars, relay }: GroupFormPorts) {
  function tellOwnDevices(): void {
    relay.sendMyGroupsSyncNotice().catch(logFailure('[group-new] 通知其它设备失败:'));
  }

  async function makePrivate(form: GroupForm, avatarRef?: AvatarRef): Promise<string> {
    const { ownerDid, name, groupId, avatarUri } = form;
    const { convId } = await groups.createPrivacyGroup(ownerDid, name, avatarRef, groupId);
    if (avatarUri && avatarRef) avatars.setGroupAvatar(groupId, avatarUri);
    tellOwnDevices();
    return convId;
  }

  async function makeNormal(form: GroupForm, avatarRef?: AvatarRef): Promise<string> {
    const { ownerDid, name, groupId, memberDids = [], avatarUri } = form;
    await groups.createGroup({ ownerDid, memberDids, name, avatarRef, groupId });
    if (avatarUri && avatarRef) avatars.setGroupAvatar(groupId, avatarUri);
    const conversation = chats.addGroupConversation(groupId, name);
    chats.broadcastGroupSystemMessage(groupId, creationLine());
    relay
      .distributeGroupKey(groupId, memberDids)
      .catch(logFailure('[group-new] 群钥发放失败:', { groupId }));
    tellOwnDevices();
    return conversation;
  }

  /**
   * Creates the group and returns the id of its conversation. If the picture can't be uploaded, the
   * group is created without it.
   */
  return async function submitGroupForm(
    form: GroupForm,
    onAvatarFailure: () => void = () => {},
  ): Promise<string> {
    const { isPrivate, avatarUri } = form;
    const avatarRef = avatarUri
      ? await avatars.uploadAvatar(avatarUri).catch((error) => {
          logFailure('[group-new] picture not uploaded:')(error);
          onAvatarFailure();
          return undefined;
        })
      : undefined;
    return isPrivate ? makePrivate(form, avatarRef) : makeNormal(form, avatarRef);
  };
}
