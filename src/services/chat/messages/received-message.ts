import type { MessageState } from '@/core/message-state';
import { serverTimeNow } from '@/core/server-time';
import type { ChatMessage, Conversation, MessageRowId } from '@/services/chat/chat-records';
import { cmpMessage, insertLoaded } from '@/services/chat/message-order';
import { watermarkAfterIncoming, withUnread } from '@/services/chat/unread';
import { isUsableStamp } from '@/services/relay/addresses';
import { conversationById, messageById } from './in-memory';

export interface ReceivedMessagePorts {
  /**
   * With `isNew`, a readable message that the database has stays as it is. Only the newest messages
   * are in memory, so one that arrives again can look new, and would undo its edits and reactions.
   */
  writeMessage(conversationId: string, message: ChatMessage, isNew?: boolean): void;
  /** Edits and reactions that came before their message. */
  applyEarly(conversationId: string, id: MessageRowId): void;
  /** While the app isn't, nobody reads what arrives, also in the conversation that was left open. */
  isForeground(): boolean;
}

/** A placeholder is no message yet. */
export function hasReadable(state: MessageState, conversationId: string, id: MessageRowId) {
  const message = messageById(conversationById(state, conversationId), id);
  return message !== undefined && !message.undecryptable;
}

/** Puts a message among the others, or in place of its placeholder. */
export function receiveMessage(
  state: MessageState,
  { writeMessage, applyEarly, isForeground }: ReceivedMessagePorts,
  conversationId: string,
  received: ChatMessage,
  /** Written by somebody on another device, so it says nothing about what was read here. */
  { countUnread = true } = {},
): void {
  const message = withinTime(received);
  const take = (conversation: Conversation): Conversation => {
    const messages = withMessage(conversation, message);
    if (!countUnread || messages.length === conversation.messages.length) {
      return { ...conversation, messages };
    }
    const isOpen = state.activeConversationId === conversationId && isForeground();
    const lastReadTs = watermarkAfterIncoming(conversation.lastReadTs ?? 0, message.ts, isOpen);
    return withUnread({ ...conversation, messages, lastReadTs });
  };
  // While nobody looks, phones may stop the timer that ends a burst, and the badge counts what came.
  if (isForeground()) state.receive(conversationId, take);
  else state.replace(conversationId, take);
  writeMessage(conversationId, message, true);
  state.persistConversation(conversationId);
  if (!message.undecryptable) applyEarly(conversationId, message.id);
}

/** Nobody follows a clock beyond all time, and its message would stay the last for ever. */
function withinTime(message: ChatMessage): ChatMessage {
  const { order, ts } = message;
  return order && !isUsableStamp(order, serverTimeNow())
    ? { ...message, order: { ...order, l: ts, c: 0 } }
    : message;
}

function withMessage(conversation: Conversation, message: ChatMessage): ChatMessage[] {
  if (!messageById(conversation, message.id)) return insertLoaded(conversation, message);
  // A placeholder may have stood where it arrived.
  return conversation.messages
    .map((entry) => (entry.id === message.id ? message : entry))
    .sort(cmpMessage);
}
