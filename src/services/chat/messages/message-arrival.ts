import type { MessageState } from '@/core/message-state';
import { serverTimeNow } from '@/core/server-clock';
import type { ChatMessage, Conversation, MessageRowId } from '@/services/chat/chat-records';
import { cmpMessage, insertLoaded } from '@/services/chat/message-order';
import { watermarkAfterIncoming, withUnread } from '@/services/chat/unread';
import { isUsableStamp } from '@/services/relay/addresses';
import { conversationById, messageById } from './in-memory';

export interface ReceivedMessagePorts {
  /**
   * With `isNew`, a readable message that is already in the database stays as it is. A message that
   * arrives twice can look new, because only the newest are in memory, and writing it would undo
   * its edits and reactions.
   */
  writeMessage(conversationId: string, message: ChatMessage, isNew?: boolean): void;
  /** Applies edits and reactions that arrived before their message. */
  applyEarly(conversationId: string, id: MessageRowId): void;
  /** While the app is in the background, messages in the open conversation stay unread. */
  isForeground(): boolean;
}

/**
 * Whether the message is in memory and could be decrypted. The placeholder of one that couldn't be
 * doesn't count.
 */
export function hasReadable(state: MessageState, conversationId: string, id: MessageRowId) {
  const message = messageById(conversationById(state, conversationId), id);
  return message !== undefined && !message.undecryptable;
}

/**
 * Inserts a message in its position, or replaces the placeholder that was shown while it couldn't
 * be decrypted.
 */
export function receiveMessage(
  state: MessageState,
  { writeMessage, applyEarly, isForeground }: ReceivedMessagePorts,
  conversationId: string,
  received: ChatMessage,
  /**
   * Pass false for messages that don't change what is unread: those that the user wrote on another
   * device, and those that were hidden because the store seemed to have refused them.
   */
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
  // In the foreground, messages that arrive together are shown together. In the background this
  // doesn't work, because phones may stop the timer for it, and the badge must count each message.
  if (isForeground()) state.receive(conversationId, take);
  else state.replace(conversationId, take);
  writeMessage(conversationId, message, true);
  state.persistConversation(conversationId);
  if (!message.undecryptable) applyEarly(conversationId, message.id);
}

/**
 * Replaces an impossible clock by the message's time, but at most the present, so that the next
 * messages come after it.
 */
function withinTime(message: ChatMessage): ChatMessage {
  const { order, ts } = message;
  const now = serverTimeNow();
  return order && !isUsableStamp(order, now)
    ? { ...message, order: { ...order, l: Math.min(ts, now), c: 0 } }
    : message;
}

function withMessage(conversation: Conversation, message: ChatMessage): ChatMessage[] {
  if (!messageById(conversation, message.id)) return insertLoaded(conversation, message);
  // The placeholder stood where the undecrypted message had arrived, which can be another place
  // than the message's own, so the messages are sorted again.
  return conversation.messages
    .map((entry) => (entry.id === message.id ? message : entry))
    .sort(cmpMessage);
}
