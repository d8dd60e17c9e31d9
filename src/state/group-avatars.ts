import { useEffect, useSyncExternalStore } from 'react';
import { useCachedAvatarUri, useDisplayedAvatarRef } from '@/services/avatar/avatar-display-cache';
import type { AvatarRef } from '@/services/avatar/avatar-ref';
import { createGroupAvatars } from '@/services/avatar/group-avatars';
import { kvGet, kvRemove, kvSet } from './persist';

const groups = createGroupAvatars({ kvGet, kvSet, kvRemove });

export const {
  setGroupAvatarRef,
  setGroupAvatar,
  dropPick,
  loadGroupAvatarsForDid,
  clearGroupAvatarsForDid,
} = groups;

/** The picture to draw for the group. Null if it has none. */
export function useGroupAvatar(group: string): AvatarRef | null {
  const ref = useSyncExternalStore(groups.subscribe, () => groups.getAvatarRef(group));
  const picked = useSyncExternalStore(groups.subscribe, () => groups.getLocalAvatar(group));
  const cached = useCachedAvatarUri(ref, 'group', group);
  const displayed = useDisplayedAvatarRef('group', group);
  const isPickNewest = useSyncExternalStore(groups.subscribe, () =>
    groups.isPickNewest(group, displayed),
  );

  useEffect(() => {
    if (!isPickNewest) groups.settlePick(group);
  }, [group, isPickNewest]);

  return isPickNewest ? picked : (cached ?? picked);
}
