import { useEffect, useSyncExternalStore } from 'react';
import {
  getGroupNote,
  hydrateGroupNote,
  subscribeGroupNotes,
} from '@/services/account/group-notes';
import { useAuth } from '@/state/chats';

/** What the user has noted on a group, on any of their devices. */
export function useGroupNote(groupId: string): string {
  const { did } = useAuth();
  useEffect(() => {
    if (did && groupId) void hydrateGroupNote(did, groupId);
  }, [did, groupId]);
  return useSyncExternalStore(subscribeGroupNotes, () => (did ? getGroupNote(groupId, did) : ''));
}
