import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { uploadAvatar } from '@/services/avatar/avatar-media';
import type { AvatarRef } from '@/services/avatar/avatar-ref';
import { relayService } from '@/services/relay/relay-service';
import { creationLine } from './normal/create-normal-group-service';
import { createGroup } from './normal/normal-group-service';
import { createPrivacyGroup } from './privacy/privacy-group-service';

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
  chats: {
    addGroupConversation(groupId: string, name: string): string;
    broadcastGroupSystemMessage(groupId: string, text: string): void;
  };
  setGroupAvatar(groupId: string, uri: string): void;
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
export function createGroupForm({ chats, setGroupAvatar }: GroupFormPorts) {
  function tellOwnDevices(): void {
    relayService.sendMyGroupsSyncNotice().catch(logFailure('[group-new] 通知其它设备失败:'));
  }

  async function makePrivate(form: GroupForm, avatarRef?: AvatarRef): Promise<string> {
    const { ownerDid, name, groupId, avatarUri } = form;
    const { convId } = await createPrivacyGroup(ownerDid, name, avatarRef, groupId);
    if (avatarUri && avatarRef) setGroupAvatar(groupId, avatarUri);
    tellOwnDevices();
    return convId;
  }

  async function makeNormal(form: GroupForm, avatarRef?: AvatarRef): Promise<string> {
    const { ownerDid, name, groupId, memberDids = [], avatarUri } = form;
    await createGroup({ ownerDid, memberDids, name, avatarRef, groupId });
    if (avatarUri && avatarRef) setGroupAvatar(groupId, avatarUri);
    const conversation = chats.addGroupConversation(groupId, name);
    chats.broadcastGroupSystemMessage(groupId, creationLine());
    relayService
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
      ? await uploadAvatar(avatarUri).catch((error) => {
          logFailure('[group-new] picture not uploaded:')(error);
          onAvatarFailure();
          return undefined;
        })
      : undefined;
    return isPrivate ? makePrivate(form, avatarRef) : makeNormal(form, avatarRef);
  };
}
