import type { MessageState } from '@/core/message-state';
import { serverTimeNow } from '@/core/server-clock';
import { trace } from '@/diagnostics/app-log';
import type { Did } from '@/lib/did';
import { CodedError } from '@/lib/errors';
import type {
  ChatMessage,
  Conversation,
  MessageOrder,
  MessageRowId,
  SendConfirmation,
  TextAttempt,
} from '@/services/chat/chat-records';
import { isMediaPayload } from '@/services/chat/codecs/media-frame';
import { sentTime } from '@/services/chat/display-time';
import { MADE_HERE } from '@/services/chat/message-order';
import { conversationById, messageById, replaceMessage } from './in-memory';
import { sourceTextOf } from './message-ids';
import { confirmedConversationRowId } from './send-confirmation';
import type { createWaitingTexts } from './waiting-texts';

/** Hands a body to the relay. */
export type MessageSender = (
  target: Did | string,
  text: string,
  attempt?: TextAttempt,
) => Promise<SendConfirmation>;

export interface TextDeliveryPorts {
  /** Resolves when it is written, or can't be. */
  writeMessage(conversationId: string, message: ChatMessage): Promise<void>;
  deleteMessage(conversationId: string, id: MessageRowId): void;
  /** Puts a message in the place of the one with the former id. Neither is ever missing. */
  replaceRow(conversationId: string, formerId: MessageRowId, message: ChatMessage): void;
  /** For what waited for the final id of a message. */
  onConfirmed(conversationId: string, formerId: MessageRowId, id: MessageRowId): void;
  /** Null while the relay service isn't running. */
  sender(): MessageSender | null;
  groupSender(isPrivacy: boolean): MessageSender | null;
  outbox: {
    enqueue(conversationId: string, id: MessageRowId, text: string): void;
    done(id: MessageRowId): void;
    fail(conversationId: string, id: MessageRowId, reason: string): unknown;
    rememberSeq(id: MessageRowId, error: unknown): void;
    isUnderWay(id: MessageRowId): boolean;
    /** Tries what waits in the conversation, the oldest first. Resolves once all of it is under way. */
    flush(conversationId: string): Promise<void>;
  };
}

/** The message's new id, if it got one, or the failure. */
type Outcome = { rowId: MessageRowId | null } | { error: unknown };

type Returned = Pick<ChatMessage, 'id' | 'text'> & { order: MessageOrder; isLive?: boolean };

interface Published {
  rowId: MessageRowId;
  confirmation: SendConfirmation;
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
export function createTextDelivery(
  state: MessageState,
  ports: TextDeliveryPorts,
  waiting: ReturnType<typeof createWaitingTexts>,
) {
  /** Texts of this conversation that failed and have yet to be tried again. */
  const isAnyLeft = (conversation: Conversation): boolean =>
    conversationById(state, conversation.id)?.messages.some(
      ({ id, status, text }) =>
        status === 'sending' && !ports.outbox.isUnderWay(id) && !isMediaPayload(text),
    ) ?? false;

  /** The new id of the message; null when it is there already, or gone. */
  function confirm(
    { conversation, id }: Pick<Attempt, 'conversation' | 'id'>,
    rowId: MessageRowId,
    { seq, deviceHex, order }: SendConfirmation,
  ): MessageRowId | null {
    const current = conversationById(state, conversation.id);
    const sent = messageById(current, id);
    const known = { id: rowId, sentSeq: seq, sentDev: deviceHex, ...(order && { order }) };
    // The relay gives groups their own messages back, sometimes before it confirms them.
    const returned = messageById(current, rowId);
    const isNew = sent && !returned;
    const confirmed: ChatMessage | null = isNew
      ? { ...sent, ...known, begunAs: id, status: 'sent' }
      : null;
    if (returned && sent?.mediaUri) {
      const { mediaUri, mediaUris } = sent;
      const withFiles = { ...returned, mediaUri, mediaUris, begunAs: id };
      replaceMessage(state, conversation.id, rowId, withFiles);
      void ports.writeMessage(conversation.id, withFiles);
    }
    if (confirmed) {
      waiting.place(conversation.id, confirmed, id);
      ports.replaceRow(conversation.id, id, confirmed);
    } else {
      replaceMessage(state, conversation.id, id, null);
      ports.deleteMessage(conversation.id, id);
    }
    waiting.leaveGivenUp(conversation.id);
    state.persistConversation(conversation.id);
    ports.outbox.done(id);
    ports.onConfirmed(conversation.id, id, rowId);
    return confirmed && rowId;
  }

  /** A phone that ends before the confirmation sends the message again, as the same one. */
  async function keepOrder(
    { id: conversationId, groupId }: Conversation,
    id: MessageRowId,
    order: MessageOrder,
  ): Promise<void> {
    const message = messageById(conversationById(state, conversationId), id);
    if (!message) {
      // Deleted while it waited: a group would give it back. For a peer it is sealed by now.
      if (groupId) throw new CodedError('ERR_MESSAGE_REMOVED', 'deleted before it was sent');
      return;
    }
    // It may have waited for long, and others see when it left. Later attempts are the same message.
    const isFirst = message.order?.dev === MADE_HERE;
    const ts = isFirst ? sentTime({ hlc: order, timestamp: serverTimeNow() }) : message.ts;
    const placed = { ...message, order, ts };
    waiting.place(conversationId, placed);
    await ports.writeMessage(conversationId, placed);
  }

  /**
   * Hands a message to the relay, once. A failure that comes after it had its number has that as
   * `sentSeq`.
   */
  async function publish({ conversation, id, text, reuseSeq }: Attempt): Promise<Published> {
    const { groupId, did, kind } = conversation;
    const send = groupId ? ports.groupSender(kind === 'privacy') : ports.sender();
    if (!send) {
      const code = 'ERR_SEND_HANDLER_MISSING';
      console.warn(`${areaOf(conversation)} sender_unavailable`, { code, id });
      throw new CodedError(code, `${groupId ? 'group sender' : 'message sender'} is not ready`);
    }
    const { order } = messageById(conversationById(state, conversation.id), id) ?? {};
    const confirmation = await send(groupId ?? did, text, {
      ...(reuseSeq !== undefined && { reuseSeq }),
      ...(order && order.dev !== MADE_HERE && { order }),
      takeClock: (next) => waiting.takeClock(conversation.id, id, next),
      keepOrder: (taken) => keepOrder(conversation, id, taken),
    });
    const current = conversationById(state, conversation.id) ?? conversation;
    return { confirmation, rowId: confirmedConversationRowId(confirmation, current, text) };
  }

  async function deliver(attempt: Attempt): Promise<Outcome> {
    const { conversation, id, isRepeated } = attempt;
    // The connection may be back, and they were written before.
    if (!isRepeated && isAnyLeft(conversation)) await ports.outbox.flush(conversation.id);
    const begun = serverTimeNow();
    const outcome = () => ({ ms: serverTimeNow() - begun, ...(isRepeated && { resend: true }) });
    let published: Published;
    try {
      published = await publish(attempt);
    } catch (error) {
      const reason = reasonOf(error);
      console.warn(`${areaOf(conversation)} 发送失败:`, reason);
      trace('tx.fail', { id, err: reason.slice(0, 160), ...outcome() });
      ports.outbox.rememberSeq(id, error);
      ports.outbox.fail(conversation.id, id, reason);
      return { error };
    }
    const { rowId, confirmation } = published;
    trace('tx.ok', { id, ref: rowId, ...outcome() });
    const confirmed = confirm(attempt, rowId, confirmation);
    if (isAnyLeft(conversation)) void ports.outbox.flush(conversation.id);
    return { rowId: confirmed };
  }

  return {
    deliver,
    publish,
    confirm,

    /**
     * Whether a message that a group gives back is a text of this phone that nobody has confirmed. Its
     * store does so now. The relay gives it back even if nobody else takes it.
     */
    confirmReturned(conversationId: string, { id, text, order, isLive }: Returned): boolean {
      const conversation = conversationById(state, conversationId);
      const sent = conversation?.messages.find(
        (message) =>
          (message.status === 'sending' || message.status === 'failed') &&
          [message.text, sourceTextOf(message)].includes(text) &&
          message.order?.dev === order.dev &&
          message.order.seq === order.seq,
      );
      if (!conversation || !sent) return false;
      const confirmation = { seq: order.seq, deviceHex: order.dev, order };
      if (!isLive) confirm({ conversation, id: sent.id }, id, confirmation);
      return true;
    },

    /**
     * The message keeps its number and its place when an earlier attempt took them. One that was given
     * up without goes to the end.
     */
    resendText(conversationId: string, id: MessageRowId, seq?: number): void {
      const conversation = conversationById(state, conversationId);
      const message = messageById(conversation, id);
      if (!conversation || !message) return;

      // What was given up is written anew.
      const ts = message.status === 'failed' ? serverTimeNow() : message.ts;
      const { mediaSendSeq } = waiting.beginAgain(conversationId, { ...message, ts });
      const reuseSeq = mediaSendSeq ?? seq;
      const conv = conversationId.slice(0, 8);
      trace('tx.resend', { id, conv, ts, ol: message.order?.l, reuse: reuseSeq });
      // Members of private groups tell messages apart by their first text, and the edit follows.
      const text = conversation.kind === 'privacy' ? sourceTextOf(message) : message.text;
      ports.outbox.enqueue(conversationId, id, text);
      void deliver({ conversation, id, text, isRepeated: true, reuseSeq });
    },
  };
}

const areaOf = ({ groupId }: Conversation): string => (groupId ? '[group]' : '[chat]');

/** The outbox reads it, to tell what is worth another attempt. */
export function reasonOf(error: unknown): string {
  const { code, message } = Object(error) as { code?: unknown; message?: unknown };
  if (code) return `${code}: ${message ?? ''}`;
  return String(message || error || '发送失败');
}
