import { isCalled, type MessageState } from '@/core/message-state';
import { type Did, didHex } from '@/lib/did';
import type { ChatMessage, Conversation, MessageRowId } from '@/services/chat/chat-records';

// Finds and changes what the screens show. Every change makes new objects.

export const conversationById = (state: MessageState, id: string): Conversation | undefined =>
  state.conversations.find((conversation) => isCalled(conversation, id));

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

/** The message keeps its place. Without a new one it goes away. */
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
