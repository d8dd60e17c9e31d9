import { useEffect } from 'react';
import type { MessageRowId } from '@/services/chat/chat-records';
import { watchVisibleGroup } from '@/services/groups/visible-group-refresh';
import { useAuth } from '@/state/chats';

/**
 * Keeps a group up to date as long as the component is mounted, even while another page covers it.
 * Does nothing without an id. `newestLine` is the newest line that the app wrote into the chat. If
 * another one follows, the group is refreshed at once.
 */
export function useGroupRefresh(
  groupId: string | undefined,
  isPrivate = false,
  newestLine?: MessageRowId,
): void {
  const { did } = useAuth();
  useEffect(() => {
    if (groupId && did) return watchVisibleGroup(groupId, isPrivate, did);
  }, [groupId, isPrivate, did, newestLine]);
}
