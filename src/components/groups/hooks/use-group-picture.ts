import { useFocusEffect } from 'expo-router';
import { useCallback, useEffectEvent } from 'react';
import { FAILURE, type ShowToast } from '@/hooks/use-toast';
import { useT } from '@/i18n/i18n';
import { messageOf } from '@/lib/errors';
import type { AvatarRef } from '@/services/avatar/avatar-ref';
import { pickFromCamera } from '@/services/chat/pick-media';
import { takeAvatarPickResult } from '@/state/avatar-pick-result';
import { broadcastGroupSystemMessage } from '@/state/chats';
import { setGroupAvatar } from '@/state/group-avatars';
import { uploadAvatar } from '@/state/my-profile';
import type { Group } from './use-group';
import { useGroupMeta } from './use-group-meta';

/** Gives a group a new picture. This device shows it at once, the others as soon as it is stored. */
export function useGroupPicture({ groupId, isPrivate }: Group, showToast: ShowToast) {
  const t = useT();
  const update = useGroupMeta({ groupId, isPrivate });

  async function save(picture: string, store: () => Promise<AvatarRef>): Promise<void> {
    setGroupAvatar(groupId, picture);
    try {
      await update({ avatarRef: await store() });
      if (!isPrivate) broadcastGroupSystemMessage(groupId, t('群主更新了群头像'));
    } catch (error) {
      console.warn('[group-manage] 群头像上传失败(仅本地生效):', messageOf(error));
      showToast('头像上传失败', FAILURE);
    }
  }

  const savePicture = (uri: string) => save(uri, () => uploadAvatar(uri));

  // The avatar picker has gone back to this screen.
  const saveBuiltin = useEffectEvent((uri: string) => save(uri, async () => uri));
  useFocusEffect(
    useCallback(() => {
      const chosen = takeAvatarPickResult();
      if (chosen) void saveBuiltin(chosen);
    }, []),
  );

  return {
    savePicture,

    async takePicture(): Promise<void> {
      const result = await pickFromCamera();
      if (result.ok) await savePicture(result.media.uri);
      else if (result.reason !== 'canceled') showToast(result.message ?? '', FAILURE);
    },
  };
}
