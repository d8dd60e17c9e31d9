import type { MessageCommands } from '@/core/message-commands';
import { chatDiag } from '@/core/message-deps';
import type { MessageState } from '@/core/message-state';
import { trace } from '@/diagnostics/app-log';
import { type Did, didHex } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import type { ChatMessage, Conversation, MessageOrder } from '@/services/chat/chat-records';
import { conversationById, messageById } from './in-memory';
import { hasReadable, type ReceivedMessagePorts, receiveMessage } from './message-arrival';
import { parseReaction } from './reaction-body';

interface IncomingMessagePorts
  extends ReceivedMessagePorts,
    Pick<MessageCommands, 'applyIncomingReaction'> {
  /** See `allowsIncomingMsg`. */
  allowsIncoming(peer: Did, sentAt?: number): boolean;
  /** Returns the id of the direct conversation, which is created if necessary. */
  ensureConversation(peer: Did): string;
  /** Shows a hidden or deleted conversation again. */
  reviveConversation(conversationId: string): void;
  noteRead(conversation: Conversation): void;
  notifyIncoming(notice: { peerDid: Did; ref: string; text: string }): void;
}

type Commands = Pick<
  MessageCommands,
  'appendIncomingMessage' | 'appendSyncedSent' | 'appendUndecryptable'
>;
type Incoming = Parameters<Commands['appendIncomingMessage']>[1];

/**
 * Receives the messages of direct conversations, also those that the user has sent from other
 * devices. A message that arrives a second time isn't added again.
 */
export function createIncomingMessages(state: MessageState, ports: IncomingMessagePorts): Commands {
  /** Applies a reaction to its message. Returns whether the text was a reaction. */
  function takeReaction(peer: Did, reactor: string, text: string): boolean {
    const reaction = parseReaction(text);
    if (reaction?.id) {
      ports.applyIncomingReaction(peer, reaction.id, reactor, reaction.emoji, 'add');
    }
    return reaction !== null;
  }

  function append(peer: Did, message: Incoming): 'accepted' | 'rejected' {
    const { id, text, ts, order, ref, storedAt } = message;
    // The sender's clock may be slow. By that, a text from right after the end of a block would
    // count as sent during the block, and get lost.
    if (!ports.allowsIncoming(peer, storedAt)) {
      const ctx = { peer: peer.slice(-8), id, ref: ref?.slice(0, 12) ?? '' };
      chatDiag('receive', 'warn', '策略拒收,消息不上屏', { ctx });
      return 'rejected';
    }
    if (takeReaction(peer, peer, text)) return 'accepted';

    const conversationId = ports.ensureConversation(peer);
    ports.reviveConversation(conversationId);
    if (hasReadable(state, conversationId, id)) return 'accepted';
    if (ref) announce(peer, conversationId, { ...message, ref });
    receiveMessage(state, ports, conversationId, { id, fromMe: false, text, ts, order });
    readIfOpen(conversationId);
    return 'accepted';
  }

  function announce(peerDid: Did, conversationId: string, message: Incoming & { ref: string }) {
    const { id, ref, text } = message;
    const conversation = conversationById(state, conversationId);
    const ctx = {
      id,
      conv: conversationId.slice(0, 8),
      convCount: state.conversations.length,
      msgCount: conversation?.messages.length,
      had: messageById(conversation, id) ? '解不开' : '无',
    };
    chatDiag('receive', 'info', '收到并入库', { ctx });
    try {
      ports.notifyIncoming({ peerDid, ref, text });
    } catch (error) {
      logFailure('[chats] 非前台通知失败(忽略):')(error);
    }
  }

  function readIfOpen(conversationId: string): void {
    if (state.activeConversationId !== conversationId || !ports.isForeground()) return;
    const conversation = conversationById(state, conversationId);
    if (conversation) ports.noteRead(conversation);
  }

  return {
    /**
     * Adds a message to its conversation, unless the user's settings reject it. The peer gets no
     * receipts for rejected messages.
     */
    appendIncomingMessage(peer, message) {
      const result = append(peer, message);
      traceCommit('1v1', peer, message, result);
      return result;
    },

    appendSyncedSent(peer, { id, text, ts, seq, order }) {
      traceCommit('self-sync', peer, { id, ts, order }, 'seen');
      if (takeReaction(peer, 'me', text)) return;
      const conversationId = ports.ensureConversation(peer);
      if (hasReadable(state, conversationId, id)) return;
      const own = { fromMe: true, status: 'sent', sentSeq: seq, sentDev: order.dev } as const;
      const message = { id, text, ts, order, ...own };
      receiveMessage(state, ports, conversationId, message, { countUnread: false });
    },

    appendUndecryptable(peer, { id, ts, order }) {
      const conversationId = ports.ensureConversation(peer);
      ports.reviveConversation(conversationId);
      if (messageById(conversationById(state, conversationId), id)) return;
      const message = { id, ts, order, text: '', fromMe: false, undecryptable: true };
      receiveMessage(state, ports, conversationId, message);
    },
  };
}

/** Logs what became of a received message. `key` is the peer's DID or the group's id. */
export function traceCommit(
  kind: '1v1' | 'self-sync' | 'group' | 'group-self',
  key: string,
  { id, ts, order }: Pick<ChatMessage, 'id' | 'ts'> & { order: MessageOrder },
  result: 'accepted' | 'rejected' | 'seen',
): void {
  const { l: ol, c: oc, dev: od, seq: os } = order;
  const conv = didHex(key).slice(0, 8);
  trace('rx.commit', { id, kind, conv, ts, ol, oc, od, os, res: result });
}
