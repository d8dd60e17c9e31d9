import { useEffect, useSyncExternalStore } from 'react';
import type { Did } from '@/lib/did';
import { presignMedia } from '@/services/media/objects/media-gateway';
import { uploadFileRaw } from '@/services/media/objects/media-io';
import { downloadAvatar } from './avatar-download';
import * as ownAvatars from './avatar-local-cache';
import { avatarId } from './avatar-places';
import { type AvatarRef, isAvatarKey, receivedAvatar } from './avatar-ref';
import { createAvatarMedia } from './create-avatar-media';
import { drawAvatar } from './draw-avatar';

export { avatarKey } from './avatar-ref';

const media = createAvatarMedia({
  drawAvatar,
  presignMedia,
  uploadFileRaw,
  downloadAvatar,
  ownAvatars,
});

export const { uploadAvatar, peekAvatarUri, clearOwnAvatarDisplay } = media;

/**
 * The address of the picture to show. With `ownerDid`, the last picture of this identity is used
 * until the new one is ready.
 */
export function useAvatarUri(
  avatarRef: AvatarRef | null | undefined,
  ownerDid?: Did,
): string | null {
  const key = isAvatarKey(avatarRef) ? avatarRef : '';
  const direct = key ? undefined : receivedAvatar(avatarRef);
  const owner = (!direct && ownerDid && avatarId(ownerDid)) || '';
  const found = useSyncExternalStore(media.subscribeAvatar, () =>
    media.readAvatarSnapshot(key, owner),
  );

  useEffect(() => {
    if (owner) void media.loadOwnFallback(owner);
  }, [owner]);

  useEffect(() => {
    if (!key) return;
    const controller = new AbortController();
    void media.scheduleAvatarResolution(key, owner, controller.signal);
    return () => controller.abort();
  }, [key, owner]);

  useEffect(() => {
    if (!key || !found) return;
    const controller = new AbortController();
    void media.persistDisplayedAvatar(key, owner, controller.signal);
    return () => controller.abort();
  }, [key, owner, found]);

  return direct ?? found;
}
