import type { Conversation } from '@/services/chat/chat-records';
import { useChatsLoaded } from '@/state/chats';
import { useGroupDissolved, useMyGroups, useMyGroupsReady } from '@/state/groups';

/** The group behind a conversation, and what the user is in it. */
export function useGroup(conversation: Conversation | undefined) {
  const groupId = conversation?.groupId ?? '';
  const own = useMyGroups().find((group) => group.groupId === groupId);
  const areChatsLoaded = useChatsLoaded();
  const areGroupsReady = useMyGroupsReady();
  const isReady = areChatsLoaded && areGroupsReady;
  const isDissolved = useGroupDissolved(groupId);
  return {
    groupId,
    isPrivate: conversation?.kind === 'privacy',
    /** Until then nobody counts as a member, and the conversation may still be found. */
    isReady,
    isMember: own !== undefined,
    isOwner: own?.role === 'owner',
    /** Why the user has no part in it any more. */
    membershipText: isReady && !own ? (isDissolved ? '群已解散' : '你已被移出') : null,
  };
}

export type Group = ReturnType<typeof useGroup>;
