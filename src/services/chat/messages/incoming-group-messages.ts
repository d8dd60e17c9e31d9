import type { MessageCommands } from '@/core/message-commands';
import type { MessageState } from '@/core/message-state';
import { serverTimeNow } from '@/core/server-clock';
import type { ChatMessage, Conversation, MessageRowId } from '@/services/chat/chat-records';
import { cmpMessage, insertSorted } from '@/services/chat/message-order';
import { withUnread } from '@/services/chat/unread';
import { isUsableStamp } from '@/services/relay/addresses';
import { conversationById, messageById } from './in-memory';
import { traceCommit } from './incoming-messages';
import { type ReceivedMessagePorts, receiveMessage } from './message-arrival';
import { freeRowId, idWithTextHash, sourceTextOf } from './message-ids';
import { parseReaction } from './reaction-body';

interface IncomingGroupMessagePorts
  extends Pick<ReceivedMessagePorts, 'applyEarly' | 'isForeground'>,
    Pick<MessageCommands, 'applyIncomingGroupReaction'> {
  wasDeleted(item: GroupItem): boolean;
  /**
   * Returns whether the item is a text of this phone that isn't marked as sent yet. Marks it as
   * sent if the item was fetched from a store, but not if it came over a relay, because the store
   * may still refuse it.
   */
  confirmReturned(conversationId: string, item: GroupItem): boolean;
  /** Returns the id of the group's conversation, which is created if necessary. */
  addGroupConversation(groupId: string, name: string, kind: 'group' | 'privacy'): string;
  /** Shows a hidden or deleted conversation again. */
  reviveConv(conversationId: string): void;
  persistMsg: ReceivedMessagePorts['writeMessage'];
  noteRead(conversation: Conversation): void;
  notifyIncomingGroup(conversationId: string): void;
}

type Commands = Pick<MessageCommands, 'appendIncomingGroupMessage'>;
type GroupItem = Parameters<Commands['appendIncomingGroupMessage']>[1];

/**
 * Receives the messages of groups, including own ones, because a group sends everything to all its
 * members.
 */
export function createIncomingGroupMessages(
  state: MessageState,
  ports: IncomingGroupMessagePorts,
): Commands {
  /** Applies a reaction to its message. Returns whether the item was a reaction. */
  function takeReaction(groupId: string, item: GroupItem): boolean {
    const reaction = item.system || item.meeting ? null : parseReaction(item.text);
    if (reaction?.id) {
      const reactor = item.fromMe ? 'me' : (item.senderSignPub ?? item.senderDid ?? '');
      ports.applyIncomingGroupReaction(groupId, reaction.id, reactor, reaction.emoji, 'add');
    }
    return reaction !== null;
  }

  /** Gives the message an id of its own, because members can use the same one twice. */
  function rowIdOf(conversationId: string, item: GroupItem): MessageRowId {
    const conversation = conversationById(state, conversationId);
    const beside = idWithTextHash(item);
    // If another message had the id when this one first arrived, this one got a hash added to its
    // id. It keeps that, even if the other message is no longer in memory.
    if (messageById(conversation, beside)) return beside;
    return freeRowId(messageOf(item), messageById(conversation, item.id));
  }

  /**
   * Moves a text to its new place in the conversation. Its author has sent it again, with the same
   * id: the first attempt came over a relay, but the server that stores the group's messages
   * refused it.
   */
  function followToNewPlace(conversationId: string, shown: ChatMessage, item: GroupItem): void {
    const { ts, order, text } = item;
    const isLater =
      shown.order && isUsableStamp(order, serverTimeNow()) && cmpMessage(shown, item) < 0;
    if (!isLater || sourceTextOf(shown) !== text) return;
    const moved = { ...shown, ts, order };
    state.replace(conversationId, (conversation) => {
      const others = conversation.messages.filter(({ id }) => id !== shown.id);
      return withUnread({ ...conversation, messages: insertSorted(others, moved) });
    });
    ports.persistMsg(conversationId, moved);
  }

  return {
    appendIncomingGroupMessage(groupId, item, groupName = '') {
      traceCommit(item.fromMe ? 'group-self' : 'group', groupId, item, 'seen');
      if (takeReaction(groupId, item) || ports.wasDeleted(item)) return;

      const kind = item.senderSignPub ? 'privacy' : 'group';
      const conversationId = ports.addGroupConversation(groupId, groupName, kind);
      const id = rowIdOf(conversationId, item);
      const shown = messageById(conversationById(state, conversationId), id);
      if (shown && !shown.undecryptable) return followToNewPlace(conversationId, shown, item);
      if (item.fromMe && ports.confirmReturned(conversationId, { ...item, id })) return;

      const { persistMsg: writeMessage, applyEarly, isForeground } = ports;
      const message = { ...messageOf(item), id };
      const receiving = { writeMessage, applyEarly, isForeground };
      receiveMessage(state, receiving, conversationId, message);
      const conversation = conversationById(state, conversationId);
      // A message that is too old to be kept in memory may have been read before. It must neither
      // show a hidden conversation again nor cause a notification.
      const isNew = messageById(conversation, id) !== undefined && !item.system && !item.meeting;
      if (isNew) ports.reviveConv(conversationId);
      const isOpen = state.activeConversationId === conversationId && isForeground();
      if (item.fromMe || item.system) return;
      if (conversation && isOpen) ports.noteRead(conversation);
      if (isNew) ports.notifyIncomingGroup(conversationId);
    },
  };
}

function messageOf(item: GroupItem): ChatMessage {
  const { id, text, ts, order, meeting, system, senderDid, senderSignPub, pseudonym } = item;
  const message = { id, fromMe: false, text, ts, order };
  if (meeting) return { ...message, fromMe: item.fromMe === true, meeting };
  if (system) return { ...message, system };
  if (item.fromMe) {
    const sentDev = senderSignPub ?? order.dev;
    return { ...message, fromMe: true, status: 'sent', sentSeq: order.seq, sentDev };
  }
  return {
    ...message,
    ...(senderDid && { senderDid }),
    ...(senderSignPub && { senderSignPub }),
    ...(pseudonym && { pseudonym }),
  };
}
