import { useEffect, useSyncExternalStore } from 'react';
import type { Did } from '@/lib/did';
import { watchReturn } from '@/services/runtime/watch-return';
import * as rows from './avatar-display-dao';
import * as files from './avatar-files';
import { useAvatarUri } from './avatar-media';
import { avatarId } from './avatar-places';
import { type AvatarRef, isAvatarKey, receivedAvatar } from './avatar-ref';
import { createAvatarDisplayCache, keyOf } from './create-avatar-display-cache';
import type { AvatarTarget } from './create-avatar-display-dao';

const cache = createAvatarDisplayCache({ ...files, rows, watchReturn });

export const { loadAvatarDisplayCache, resetAvatarDisplayCache } = cache;

/**
 * What to draw for a person or a group: the given picture, until it is ready the one that was drawn
 * last. An owner is given for one's own picture.
 */
export function useCachedAvatarUri(
  avatarRef: AvatarRef | null | undefined,
  kind: AvatarTarget['kind'],
  targetId: Did | string,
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

/** The picture of which `useCachedAvatarUri` gives the address. */
export function useDisplayedAvatarRef(
  kind: AvatarTarget['kind'],
  targetId: Did | string,
): AvatarRef | null {
  const id = avatarId(targetId);
  return useSyncExternalStore(cache.subscribe, () =>
    id ? cache.displayedRef(keyOf({ kind, id })) : null,
  );
}
