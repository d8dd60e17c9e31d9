import { useEffect, useSyncExternalStore } from 'react';
import {
  getGroupNote,
  hydrateGroupNote,
  subscribeGroupNotes,
} from '@/services/account/group-notes';
import { useAuth } from '@/state/chats';

/** The user's private note on a group, which all their devices share. */
export function useGroupNote(groupId: string): string {
  const { did } = useAuth();
  useEffect(() => {
    if (did && groupId) void hydrateGroupNote(did, groupId);
  }, [did, groupId]);
  return useSyncExternalStore(subscribeGroupNotes, () => (did ? getGroupNote(groupId, did) : ''));
}
