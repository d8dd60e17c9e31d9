import { useEffect } from 'react';
import { watchVisibleGroup } from '@/services/groups/visible-group-refresh';
import { useAuth } from '@/state/chats';

/**
 * Keeps a group up to date as long as the component is mounted, even while another page covers it.
 * Does nothing without an id.
 */
export function useGroupRefresh(groupId: string | undefined, isPrivate = false): void {
  const { did } = useAuth();
  useEffect(() => {
    if (groupId && did) return watchVisibleGroup(groupId, isPrivate, did);
  }, [groupId, isPrivate, did]);
}
