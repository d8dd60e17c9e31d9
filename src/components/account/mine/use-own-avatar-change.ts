import { useFocusEffect } from 'expo-router';
import { useCallback, useEffectEvent, useRef, useState } from 'react';
import type { ShowToast } from '@/hooks/use-toast';
import { logFailure } from '@/lib/errors';
import { pickFromCamera } from '@/services/chat/pick-media';
import { takeAvatarPickResult } from '@/state/avatar-pick-result';
import { useAuth } from '@/state/chats';
import { setMyAvatarRef, uploadAvatar } from '@/state/my-profile';

/** Saves a new avatar of one's own, one at a time. */
export function useOwnAvatarChange(showToast: ShowToast) {
  const { did } = useAuth();
  const isBusy = useRef(false);
  /** What is being saved: a picture's address, or that of an avatar of the app. */
  const [preview, setPreview] = useState<string | null>(null);

  async function save(uri: string, store: () => Promise<unknown>): Promise<void> {
    if (isBusy.current) return;
    isBusy.current = true;
    setPreview(uri);
    const isSaved = await store().then(() => true, logFailure('[profile] 头像更新失败:'));
    showToast(isSaved ? '头像已更新' : '头像更新失败', { kind: 'err' });
    setPreview(null);
    isBusy.current = false;
  }

  const saveBuiltin = useEffectEvent((uri: string) => save(uri, () => setMyAvatarRef(uri)));

  // The avatar picker has gone back to this screen.
  useFocusEffect(
    useCallback(() => {
      const chosen = takeAvatarPickResult();
      if (chosen) void saveBuiltin(chosen);
    }, []),
  );

  const savePicture = (uri: string) =>
    save(uri, async () => setMyAvatarRef(await uploadAvatar(uri, did)));

  return {
    preview,
    savePicture,

    async takePicture(): Promise<void> {
      const result = await pickFromCamera();
      if (result.ok) await savePicture(result.media.uri);
      else if (result.reason !== 'canceled') showToast(result.message ?? '', { kind: 'err' });
    },
  };
}
