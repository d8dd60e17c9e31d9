import type { Conversation } from '@/services/chat/chat-records';

/** The name of a group that isn't private, as its conversation shows it. */
export const groupNameIn = (
  conversations: readonly Conversation[],
  groupId: string,
): string | undefined =>
  conversations
    .find((conversation) => conversation.kind === 'group' && conversation.groupId === groupId)
    ?.name?.trim() || undefined;
