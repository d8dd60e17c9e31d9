import type { Conversation } from '@/services/chat/chat-records';
import { useChatsLoaded } from '@/state/chats';
import { useGroupDissolved, useMyGroups, useMyGroupsReady } from '@/state/groups';

/** The group that belongs to a conversation, and the user's role in it. */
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
    /**
     * False while the user's chats and groups are loading. Meanwhile the user doesn't count as a
     * member, and the conversation may not be found.
     */
    isReady,
    isMember: own !== undefined,
    isOwner: own?.role === 'owner',
    /** Says why the user no longer belongs to the group. */
    membershipText: isReady && !own ? (isDissolved ? '群已解散' : '你已被移出') : null,
  };
}

export type Group = ReturnType<typeof useGroup>;
