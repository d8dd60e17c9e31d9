import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { clearGroupNote } from '@/services/account/group-notes';
import { clearAnnouncement } from '@/services/groups/announcements/announcement-state';
import { clearGroupKeyRing } from '@/services/groups/keys/group-keyring';
import { forgetOwedAdmissions } from '@/services/groups/keys/owed-admissions';
import { settleOwedRotation } from '@/services/groups/keys/owed-rotation';
import { forgetPastRemovals } from '@/services/groups/keys/past-removals';
import { clearPrivacyKeyStep } from '@/services/groups/keys/privacy-key-step';
import { forgetTextKeys } from '@/services/groups/keys/unconfirmed-texts';
import { clearGk } from '@/services/groups/privacy/privacy-gk';
import type * as Chats from '@/state/chats';

export interface GroupRemovalPorts {
  groups: { removeMyGroup(groupId: string): void };
  chats: Pick<typeof Chats, 'conversationIdForGroup' | 'removeConversation'>;
}

/** They delete what this device has noted about a group's keys. */
const KEY_NOTES = [
  clearPrivacyKeyStep,
  forgetOwedAdmissions,
  forgetPastRemovals,
  forgetTextKeys,
  settleOwedRotation,
];

/**
 * After the identity has left a group, removes the group's keys and its announcement from this
 * device. Messages and the user's note about the group stay. Never fails: what can't be removed
 * shows in the log.
 */
export async function forgetStay(did: Did, groupId: string): Promise<void> {
  // All removals start at once. If the identity joins again in a moment, later ones would delete
  // its new keys.
  await Promise.all([
    clearGk(did, groupId),
    clearGroupKeyRing(did, groupId),
    clearAnnouncement(did, groupId),
    ...KEY_NOTES.map((forget) =>
      forget(did, groupId).catch(logFailure('[group-key] note not removed:')),
    ),
  ]);
}

/**
 * Deletes a group with its messages from this device. Call this only if the user asks for it,
 * because a store that reports the group as gone may be wrong.
 */
export const createGroupRemoval = ({ groups, chats }: GroupRemovalPorts) =>
  async function removeGroup(did: Did, groupId: string): Promise<void> {
    groups.removeMyGroup(groupId);
    const conversation = chats.conversationIdForGroup(groupId);
    if (conversation) chats.removeConversation(conversation);
    await Promise.all([forgetStay(did, groupId), clearGroupNote(did, groupId)]);
  };
