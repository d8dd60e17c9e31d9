import { useEffect, useSyncExternalStore } from 'react';
import type { Did } from '@/lib/did';
import { watchReturn } from '@/services/runtime/watch-return';
import type { AvatarTarget } from './avatar-display-dao';
import * as rows from './avatar-display-dao';
import * as files from './avatar-files';
import { useAvatarUri } from './avatar-media';
import { avatarId } from './avatar-places';
import { type AvatarRef, isAvatarKey, receivedAvatar } from './avatar-ref';
import { createAvatarDisplayCache, keyOf } from './create-avatar-display-cache';

const cache = createAvatarDisplayCache({ ...files, rows, watchReturn });

export const { loadAvatarDisplayCache, resetAvatarDisplayCache } = cache;

/**
 * The address of the picture to show for a person or a group. Until the given picture is ready, the
 * one shown before is used. Pass `ownerDid` only for the user's own picture.
 */
export function useCachedAvatarUri(
  avatarRef: AvatarRef | null | undefined,
  kind: AvatarTarget['kind'],
  targetId: string,
  ownerDid?: Did,
): string | null {
  const id = avatarId(targetId);
  const token = useSyncExternalStore(cache.subscribe, cache.contextToken);
  const displayed = useSyncExternalStore(cache.subscribe, () =>
    id ? cache.displayedUri(keyOf({ kind, id })) : null,
  );
  const fallback = useAvatarUri(id && token ? null : avatarRef, ownerDid);

  useEffect(() => {
    if (id && avatarRef && token) return cache.watch({ kind, id }, avatarRef, token);
  }, [kind, id, avatarRef, token]);

  if (avatarRef && !isAvatarKey(avatarRef)) return receivedAvatar(avatarRef) ?? null;
  return displayed ?? fallback;
}

/** The reference of the last picture of this person or group that was ready to be shown. */
export function useDisplayedAvatarRef(
  kind: AvatarTarget['kind'],
  targetId: string,
): AvatarRef | null {
  const id = avatarId(targetId);
  return useSyncExternalStore(cache.subscribe, () =>
    id ? cache.displayedRef(keyOf({ kind, id })) : null,
  );
}
