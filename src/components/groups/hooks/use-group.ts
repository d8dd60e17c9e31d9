import type { Conversation } from '@/services/chat/chat-records';
import { useChatsLoaded } from '@/state/chats';
import { useMyGroups, useMyGroupsReady } from '@/state/groups';

/** The group behind a conversation, and what the user is in it. */
export function useGroup(conversation: Conversation | undefined) {
  const groupId = conversation?.groupId ?? '';
  const own = useMyGroups().find((group) => group.groupId === groupId);
  const areChatsLoaded = useChatsLoaded();
  const areGroupsReady = useMyGroupsReady();
  return {
    groupId,
    isPrivate: conversation?.kind === 'privacy',
    /** Until then nobody counts as a member, and the conversation may still be found. */
    isReady: areChatsLoaded && areGroupsReady,
    isMember: own !== undefined,
    isOwner: own?.role === 'owner',
  };
}

export type Group = ReturnType<typeof useGroup>;
