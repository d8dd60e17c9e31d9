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
  /** The same in each attempt, so that a repeated one goes on where the last one ended. */
  groupId: string;
  /** Nobody is added to a private group: its members join by its link. */
  memberDids?: readonly Did[];
  /** The picture on this device. */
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
 * What makes a group of the form that the user has filled in:
 *
 *     picture ...... upload; without it the group is made all the same
 *     group ........ at its store: here alone the creation can fail
 *     this device .. picture and conversation
 *     the others ... line in the chat, key for each member, notice to the own devices; nobody waits
 */
export function createGroupForm({ groups, chats, avatars, relay }: GroupFormPorts) {
  function tellOwnDevices(): void {
    relay.sendMyGroupsSyncNotice().catch(logFailure('[group-new] 通知其它设备失败:'));
  }

  async function makePrivate(form: GroupForm, avatarRef?: AvatarRef): Promise<string> {
    const { ownerDid, name, groupId, avatarUri } = form;
    const { convId } = await groups.createPrivacyGroup(ownerDid, name, avatarRef, groupId);
    if (avatarUri) avatars.setGroupAvatar(groupId, avatarUri);
    tellOwnDevices();
    return convId;
  }

  async function makeNormal(form: GroupForm, avatarRef?: AvatarRef): Promise<string> {
    const { ownerDid, name, groupId, memberDids = [], avatarUri } = form;
    await groups.createGroup({ ownerDid, memberDids, name, avatarRef, groupId });
    if (avatarUri) avatars.setGroupAvatar(groupId, avatarUri);
    const conversation = chats.addGroupConversation(groupId, name);
    chats.broadcastGroupSystemMessage(groupId, creationLine());
    relay
      .distributeGroupKey(groupId, memberDids)
      .catch(logFailure('[group-new] 群钥发放失败:', { groupId }));
    tellOwnDevices();
    return conversation;
  }

  /** Gives the group's conversation. Without its picture others see the group without one. */
  return async function submitGroupForm(
    form: GroupForm,
    onAvatarFailure: () => void = () => {},
  ): Promise<string> {
    const { isPrivate, avatarUri } = form;
    const avatarRef = avatarUri
      ? await avatars.uploadAvatar(avatarUri).catch((error) => {
          logFailure('[group-new] 群头像上传失败(仅本地生效):')(error);
          onAvatarFailure();
          return undefined;
        })
      : undefined;
    return isPrivate ? makePrivate(form, avatarRef) : makeNormal(form, avatarRef);
  };
}
