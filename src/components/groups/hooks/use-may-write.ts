import { bodyOf } from '@/lib/did';
import type { Conversation } from '@/services/chat/chat-records';
import { canSpeak } from '@/services/groups/device-store/group-mute-rules';
import { useAuth } from '@/state/chats';
import { isBlocked } from '@/state/contacts';
import { getGroupMembers, getMuteAllUntil, useMyGroups, useMyGroupsReady } from '@/state/groups';

/**
 * Tells whether the user can write to a chat. They can't if they have blocked the other person, are
 * muted in the group, or no longer belong to it.
 */
export function useMayWrite(): (chat: Conversation) => boolean {
  // The React Compiler would keep old results, because it doesn't notice when a mute begins or
  // ends.
  'use no memo';
  const { did } = useAuth();
  const groups = useMyGroups();
  const areGroupsReady = useMyGroupsReady();
  return ({ groupId, kind, did: peer }) => {
    if (!groupId) return !isBlocked(peer);
    if (!areGroupsReady) return true;
    const own = groups.find((group) => group.groupId === groupId);
    if (!own || kind === 'privacy') return own !== undefined;
    const self = getGroupMembers(groupId).find(
      ({ memberRef }) => bodyOf(memberRef) === bodyOf(did),
    );
    return canSpeak({
      isOwner: own.role === 'owner',
      muteAllUntil: getMuteAllUntil(groupId),
      myMuteUntil: self?.muteUntil,
    });
  };
}
