import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { clearGroupNote } from '@/services/account/group-notes';
import { clearAnnouncement } from '@/services/groups/announcements/announcement-state';
import { clearGroupKeyRing } from '@/services/groups/keys/group-keyring';

/** A request whose answer got lost may have been carried out. Only else has it failed. */
export async function confirmGroupWrite(
  write: () => Promise<unknown>,
  confirm: () => Promise<boolean>,
): Promise<void> {
  try {
    await write();
  } catch (error) {
    const isDone = await confirm().catch(logFailure('[group-exit] Unable to confirm the write:'));
    if (!isDone) throw error;
  }
}

/** Whether a group has what a change has brought. */
export const hasTaken = <T extends object>(group: Partial<T> | null, patch: T): boolean =>
  (Object.keys(patch) as (keyof T)[]).every((key) => (group?.[key] || '') === (patch[key] || ''));

export interface LocalGroupCleanupPorts {
  groups: { removeMyGroup(groupId: string): void };
  chats: {
    conversationIdForGroup(groupId: string): string | undefined;
    removeConversation(id: string): void;
  };
}

/** Removes a group that the identity has left, with its messages and keys. */
export function createLocalGroupCleanup({ groups, chats }: LocalGroupCleanupPorts) {
  return function cleanupLocalGroup(groupId: string, did: Did): void {
    groups.removeMyGroup(groupId);
    const conversation = chats.conversationIdForGroup(groupId);
    if (conversation) chats.removeConversation(conversation);
    // Each reports its own failures.
    void clearGroupKeyRing(did, groupId);
    void clearAnnouncement(did, groupId);
    void clearGroupNote(did, groupId);
  };
}
