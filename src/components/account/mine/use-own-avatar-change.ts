import { useRef, useState } from 'react';
import { useChosenAvatar } from '@/hooks/use-chosen-avatar';
import type { ShowToast } from '@/hooks/use-toast';
import { logFailure } from '@/lib/errors';
import { useAuth } from '@/state/chats';
import { setMyAvatarRef, uploadAvatar } from '@/state/my-profile';

/** Saves a new avatar for the signed-in identity, one at a time. */
export function useOwnAvatarChange(showToast: ShowToast) {
  const { did } = useAuth();
  const isBusy = useRef(false);
  /** The avatar that is being saved: a picture's address, or the reference of a built-in avatar. */
  const [preview, setPreview] = useState<string | null>(null);

  async function savePicture(uri: string): Promise<void> {
    if (isBusy.current) return;
    isBusy.current = true;
    setPreview(uri);
    const isSaved = await uploadAvatar(uri, did)
      .then((ref) => setMyAvatarRef(did, ref))
      .then(() => true, logFailure('[profile] 头像更新失败:'));
    showToast(isSaved ? '头像已更新' : '头像更新失败', { kind: 'err' });
    setPreview(null);
    isBusy.current = false;
  }

  return { preview, ...useChosenAvatar(savePicture, showToast) };
}
