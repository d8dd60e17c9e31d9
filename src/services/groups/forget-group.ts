import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { clearGroupNote } from '@/services/account/group-notes';
import { clearAnnouncement } from '@/services/groups/announcements/announcement-state';
import { clearGroupKeyRing } from '@/services/groups/keys/group-keyring';
import { clearPrivacyKeyStep } from '@/services/groups/keys/privacy-key-step';
import { clearGk } from '@/services/groups/privacy/privacy-gk';

export interface GroupRemovalPorts {
  groups: { removeMyGroup(groupId: string): void };
  chats: {
    conversationIdForGroup(groupId: string): string | undefined;
    removeConversation(id: string): void;
  };
}

/**
 * All that belongs to one stay in a group of either kind. Messages and the own note outlive it. Never
 * fails: what can't be removed shows in the log.
 */
export async function forgetStay(did: Did, groupId: string): Promise<void> {
  // All at once: the identity may come back in a moment, and what it stores then has to stay.
  await Promise.all([
    clearGk(did, groupId),
    clearGroupKeyRing(did, groupId),
    clearPrivacyKeyStep(did, groupId).catch(logFailure('[group-key] 换代标记清除失败:')),
    clearAnnouncement(did, groupId),
  ]);
}

/** For the user's own act alone, on one of their devices. Whatever a store says, messages stay. */
export const createGroupRemoval = ({ groups, chats }: GroupRemovalPorts) =>
  async function removeGroup(did: Did, groupId: string): Promise<void> {
    groups.removeMyGroup(groupId);
    const conversation = chats.conversationIdForGroup(groupId);
    if (conversation) chats.removeConversation(conversation);
    await Promise.all([forgetStay(did, groupId), clearGroupNote(did, groupId)]);
  };
