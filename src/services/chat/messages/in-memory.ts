import type { MessageState } from '@/core/message-state';
import { type Did, didHex } from '@/lib/did';
import { oncePer } from '@/lib/once-per';
import type { ChatMessage, Conversation, MessageRowId } from '@/services/chat/chat-records';

// Functions that find and change what the screens show. Every change makes new objects.

/**
 * Indexes conversations by their ids, because lists look up every conversation whenever one of them
 * changes.
 */
const byName = oncePer((conversations: readonly Conversation[]) => {
  const names = new Map<string, Conversation>();
  for (const each of conversations) if (each.begunAs) names.set(each.begunAs, each);
  for (const each of conversations) names.set(each.id, each);
  return names;
});

export const conversationById = (state: MessageState, id: string): Conversation | undefined =>
  byName(state.conversations).get(id);

export const conversationWith = (state: MessageState, peer: Did): Conversation | undefined =>
  state.conversations.find(({ did }) => did !== '' && didHex(did) === didHex(peer));

export const conversationOfGroup = (
  state: MessageState,
  groupId: string,
): Conversation | undefined =>
  state.conversations.find((conversation) => conversation.groupId === groupId);

export const messageById = (
  conversation: Conversation | undefined,
  id: MessageRowId,
): ChatMessage | undefined => conversation?.messages.find((message) => message.id === id);

/** Replaces a message in its place, or removes it if there is no new one. */
export function replaceMessage(
  state: MessageState,
  conversationId: string,
  id: MessageRowId,
  replacement: ChatMessage | null,
): void {
  state.replace(conversationId, (conversation) => ({
    ...conversation,
    messages: conversation.messages.flatMap((message) =>
      message.id === id ? (replacement ?? []) : message,
    ),
  }));
}
