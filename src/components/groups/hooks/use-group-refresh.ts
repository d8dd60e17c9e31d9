import { useEffect } from 'react';
import { watchVisibleGroup } from '@/services/groups/visible-group-refresh';
import { useAuth } from '@/state/chats';

/**
 * For screens that show a group: what others change in it appears, also on the pages that lie above
 * them. Without an id nothing happens.
 */
export function useGroupRefresh(groupId: string | undefined, isPrivate = false): void {
  const { did } = useAuth();
  useEffect(() => {
    if (groupId && did) return watchVisibleGroup(groupId, isPrivate, did);
  }, [groupId, isPrivate, did]);
}
