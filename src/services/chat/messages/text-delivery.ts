import type { MessageState } from '@/core/message-state';
import { serverTimeNow } from '@/core/server-clock';
import { trace } from '@/diagnostics/app-log';
import type { Did } from '@/lib/did';
import type {
  ChatMessage,
  Conversation,
  MessageOrder,
  MessageRowId,
  SendConfirmation,
  TextAttempt,
} from '@/services/chat/chat-records';
import { insertSorted, MADE_HERE } from '@/services/chat/message-order';
import { conversationById, messageById, replaceMessage } from './in-memory';
import { confirmedConversationRowId } from './send-confirmation';

/** Hands a body to the relay. */
export type MessageSender = (
  target: Did | string,
  text: string,
  attempt?: TextAttempt,
) => Promise<SendConfirmation>;

export interface TextDeliveryPorts {
  /** Resolves when it is written, or can't be. */
  writeMessage(conversationId: string, message: ChatMessage): Promise<void>;
  deleteMessage(id: MessageRowId): void;
  /** Puts a message in the place of the one with the former id. Neither is ever missing. */
  replaceRow(conversationId: string, formerId: MessageRowId, message: ChatMessage): void;
  /** Null while the relay service isn't running. */
  sender(): MessageSender | null;
  groupSender(isPrivacy: boolean): MessageSender | null;
  outbox: {
    enqueue(conversationId: string, id: MessageRowId, text: string): void;
    done(id: MessageRowId): void;
    fail(conversationId: string, id: MessageRowId, reason: string): unknown;
    rememberSeq(id: MessageRowId, error: unknown): void;
  };
}

interface Attempt {
  conversation: Conversation;
  id: MessageRowId;
  text: string;
  /** It isn't the first one. */
  isRepeated?: boolean;
  reuseSeq?: number;
}

/** Sends texts that are on screen and in the outbox, which decides whether there is a next time. */
export function createTextDelivery(state: MessageState, ports: TextDeliveryPorts) {
  /** The new id of the message; null when it is there already, or gone. */
  function confirm(
    { conversation, id }: Attempt,
    rowId: MessageRowId,
    { seq, deviceHex, order }: SendConfirmation,
  ): MessageRowId | null {
    const current = conversationById(state, conversation.id);
    const sent = messageById(current, id);
    const known = { id: rowId, sentSeq: seq, sentDev: deviceHex, ...(order && { order }) };
    // The relay gives groups their own messages back, sometimes before it confirms them.
    const isNew = sent && !messageById(current, rowId);
    const confirmed: ChatMessage | null = isNew ? { ...sent, ...known, status: 'sent' } : null;
    state.replace(conversation.id, (entry) => {
      const others = entry.messages.filter((message) => message.id !== id);
      return { ...entry, messages: confirmed ? insertSorted(others, confirmed) : others };
    });
    if (confirmed) ports.replaceRow(conversation.id, id, confirmed);
    else ports.deleteMessage(id);
    state.persistConversation(conversation.id);
    ports.outbox.done(id);
    return confirmed && rowId;
  }

  /** A phone that ends before the confirmation sends the message again, as the same one. */
  async function keepOrder({ conversation, id }: Attempt, order: MessageOrder): Promise<void> {
    const message = messageById(conversationById(state, conversation.id), id);
    if (!message) return;
    const placed = { ...message, order };
    state.replace(conversation.id, (entry) => {
      const others = entry.messages.filter((other) => other.id !== id);
      return { ...entry, messages: insertSorted(others, placed) };
    });
    await ports.writeMessage(conversation.id, placed);
  }

  /** Resolves with the message's new id, if it got one, or with the failure. */
  async function deliver(
    attempt: Attempt,
  ): Promise<{ rowId: MessageRowId | null } | { error: unknown }> {
    const { conversation, id, text, reuseSeq, isRepeated } = attempt;
    const begun = serverTimeNow();
    const outcome = () => ({ ms: serverTimeNow() - begun, ...(isRepeated && { resend: true }) });
    const { groupId, did, kind } = conversation;
    const send = groupId ? ports.groupSender(kind === 'privacy') : ports.sender();
    const area = groupId ? '[group]' : '[chat]';
    if (!send) {
      const code = 'ERR_SEND_HANDLER_MISSING';
      console.warn(`${area} sender_unavailable`, { code, id });
      const sender = groupId ? 'group sender' : 'message sender';
      ports.outbox.fail(conversation.id, id, `${code}: ${sender} is not ready`);
      return { error: { code } };
    }

    let rowId: MessageRowId;
    let confirmation: SendConfirmation;
    try {
      const { order } = messageById(conversationById(state, conversation.id), id) ?? {};
      confirmation = await send(groupId ?? did, text, {
        ...(reuseSeq !== undefined && { reuseSeq }),
        ...(order && order.dev !== MADE_HERE && { order }),
        keepOrder: (taken) => keepOrder(attempt, taken),
      });
      const current = conversationById(state, conversation.id) ?? conversation;
      rowId = confirmedConversationRowId(confirmation, current, text);
    } catch (error) {
      const reason = reasonOf(error);
      console.warn(`${area} 发送失败:`, reason);
      trace('tx.fail', { id, err: reason.slice(0, 160), ...outcome() });
      ports.outbox.rememberSeq(id, error);
      ports.outbox.fail(conversation.id, id, reason);
      return { error };
    }
    trace('tx.ok', { id, ref: rowId, ...outcome() });
    return { rowId: confirm(attempt, rowId, confirmation) };
  }

  return {
    deliver,

    /** The message keeps its place, and its number when an earlier attempt took one. */
    resendText(conversationId: string, id: MessageRowId, seq?: number): void {
      const conversation = conversationById(state, conversationId);
      const message = messageById(conversation, id);
      if (!conversation || !message) return;

      const ts = serverTimeNow();
      const { error: _, ...waiting } = { ...message, ts, status: 'sending' as const };
      replaceMessage(state, conversationId, id, waiting);
      ports.writeMessage(conversationId, waiting);
      const reuseSeq = message.mediaSendSeq ?? seq;
      const conv = conversationId.slice(0, 8);
      trace('tx.resend', { id, conv, ts, ol: message.order?.l, reuse: reuseSeq });
      ports.outbox.enqueue(conversationId, id, message.text);
      void deliver({ conversation, id, text: message.text, isRepeated: true, reuseSeq });
    },
  };
}

/** The outbox reads it, to tell what is worth another attempt. */
function reasonOf(error: unknown): string {
  const { code, message } = Object(error) as { code?: unknown; message?: unknown };
  if (code) return `${code}: ${message ?? ''}`;
  return String(message || error || '发送失败');
}
