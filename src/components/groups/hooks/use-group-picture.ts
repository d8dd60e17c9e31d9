import { useChosenAvatar } from '@/hooks/use-chosen-avatar';
import { useFailureNotice } from '@/hooks/use-failure-notice';
import type { ShowToast } from '@/hooks/use-toast';
import { useT } from '@/i18n/i18n';
import { messageOf } from '@/lib/errors';
import { broadcastGroupSystemMessage } from '@/state/chats';
import { dropPick, setGroupAvatar } from '@/state/group-avatars';
import { uploadAvatar } from '@/state/my-profile';
import type { Group } from './use-group';
import { useGroupMeta } from './use-group-meta';

/**
 * Changes a group's picture. This device shows the new one at once, others as soon as it is
 * uploaded.
 */
export function useGroupPicture({ groupId, isPrivate }: Group, showToast: ShowToast) {
  const t = useT();
  const update = useGroupMeta({ groupId, isPrivate });
  const tellFailure = useFailureNotice('设置群头像', showToast);

  async function savePicture(uri: string): Promise<void> {
    setGroupAvatar(groupId, uri);
    try {
      await update({ avatarRef: await uploadAvatar(uri) });
      if (!isPrivate) broadcastGroupSystemMessage(groupId, t('群主更新了群头像'));
    } catch (error) {
      console.warn('[group-manage] picture not uploaded:', messageOf(error));
      dropPick(groupId, uri);
      tellFailure('头像上传失败');
    }
  }

  return useChosenAvatar(savePicture, showToast);
}
