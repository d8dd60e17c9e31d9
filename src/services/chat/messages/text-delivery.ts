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

/**
 * After the relay has refused so many texts to a person in a row, those that failed are tried one
 * at a time.
 */
const MANY_REFUSALS = 100;

export type MessageSender = (
  target: Did | string,
  text: string,
  attempt?: TextAttempt,
) => Promise<SendConfirmation>;

export interface TextDeliveryPorts {
  /** Writes the message to the database. Resolves when that is done or has failed. */
  writeMessage(conversationId: string, message: ChatMessage): Promise<void>;
  deleteMessage(conversationId: string, id: MessageRowId): void;
  /**
   * Stores a message that has got its final id, in place of the row with its former id. At every
   * moment, one of the two rows exists.
   */
  replaceRow(conversationId: string, formerId: MessageRowId, message: ChatMessage): void;
  /**
   * Called when a message gets its final id. Edits, reactions and receipts may be waiting for that.
   */
  onConfirmed(conversationId: string, formerId: MessageRowId, id: MessageRowId): void;
  /** The function that sends texts, or null while the relay service isn't running. */
  sender(): MessageSender | null;
  groupSender(isPrivacy: boolean): MessageSender | null;
  outbox: {
    enqueue(conversationId: string, id: MessageRowId, text: string): void;
    done(id: MessageRowId): void;
    fail(conversationId: string, id: MessageRowId, reason: string): unknown;
    rememberSeq(id: MessageRowId, error: unknown): void;
    isUnderWay(id: MessageRowId): boolean;
    /**
     * Tries all waiting texts of the conversation, oldest first. Resolves when the last attempt has
     * begun.
     */
    flush(conversationId: string): Promise<void>;
  };
}

/**
 * The sent message's final id, or the error. The id is null if the message was deleted, or if the
 * copy that a group sends to its author has already arrived.
 */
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
  isRepeated?: boolean;
  reuseSeq?: number;
}

/**
 * Sends texts that are already on screen and in the outbox. After a failure, the outbox decides
 * whether to try again.
 */
export function createTextDelivery(
  state: MessageState,
  ports: TextDeliveryPorts,
  waiting: ReturnType<typeof createWaitingTexts>,
) {
  /**
   * By conversation, since the last text that was sent there: how many the relay has refused, and
   * how many are on their way.
   */
  const attempts = new Map<string, { refused: number; underWay: number }>();

  /** Whether the conversation has texts that couldn't be sent and wait for another attempt. */
  const isAnyLeft = (conversation: Conversation): boolean =>
    conversationById(state, conversation.id)?.messages.some(
      ({ id, status, text }) =>
        status === 'sending' && !ports.outbox.isUnderWay(id) && !isMediaPayload(text),
    ) ?? false;

  /**
   * Gives a sent message its final id, and returns that id. Returns null if the message was
   * deleted, or if its group has already sent it back to this device.
   */
  function confirm(
    { conversation, id }: Pick<Attempt, 'conversation' | 'id'>,
    rowId: MessageRowId,
    { seq, deviceHex, order }: SendConfirmation,
  ): MessageRowId | null {
    const current = conversationById(state, conversation.id);
    const sent = messageById(current, id);
    const known = { id: rowId, sentSeq: seq, sentDev: deviceHex, ...(order && { order }) };
    // This device may have fetched its own text from the group's store before sending was
    // confirmed.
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

  /**
   * Saves the message's number and clock before it is sent. If the app ends before the
   * confirmation, the next attempt uses them again and doesn't create a second message.
   */
  async function keepOrder(
    { id: conversationId, groupId }: Conversation,
    id: MessageRowId,
    order: MessageOrder,
  ): Promise<void> {
    const message = messageById(conversationById(state, conversationId), id);
    if (!message) {
      // The message was deleted while it waited. In a group it must not be sent, because it would
      // come back from the group's store. To a single person it is sent all the same, because it is
      // already encrypted, and a missing message would hold up the next.
      if (groupId) throw new CodedError('ERR_MESSAGE_REMOVED', 'deleted before it was sent');
      return;
    }
    // The first attempt sets the time, because the text may have waited long and others see when it
    // was sent. Later attempts keep that time.
    const isFirst = message.order?.dev === MADE_HERE;
    const ts = isFirst ? sentTime({ hlc: order, timestamp: serverTimeNow() }) : message.ts;
    const placed = { ...message, order, ts };
    waiting.place(conversationId, placed);
    await ports.writeMessage(conversationId, placed);
  }

  /**
   * Sends a message through the relay, once. If sending fails after the message got its sequence
   * number, the error has it as `sentSeq`.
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

  /**
   * Whether an earlier text has to wait, because the relay refuses everything and another text of
   * the conversation is on its way. If that one is sent, the others follow. Each attempt to send a
   * text to a person encrypts it anew and uses up a key, and the receiver can skip only a limited
   * number of keys.
   */
  function isHeldUp(conversationId: string): boolean {
    const { refused = 0, underWay = 0 } = attempts.get(conversationId) ?? {};
    return refused >= MANY_REFUSALS && underWay > 0;
  }

  /** Publishes a text, and counts the attempt. */
  async function publishCounted(attempt: Attempt): Promise<Published> {
    const { id, groupId } = attempt.conversation;
    const made = attempts.get(id) ?? { refused: 0, underWay: 0 };
    attempts.set(id, made);
    made.underWay += 1;
    try {
      const published = await publish(attempt);
      attempts.delete(id);
      return published;
    } catch (error) {
      // A text gets its number when it is encrypted, so one without a number has used up no key.
      if (!groupId && 'sentSeq' in Object(error)) made.refused += 1;
      throw error;
    } finally {
      made.underWay -= 1;
    }
  }

  async function deliver(attempt: Attempt): Promise<Outcome> {
    const { conversation, id, isRepeated } = attempt;
    // Earlier texts that failed are sent first, because the connection may have come back since.
    if (!isRepeated && isAnyLeft(conversation)) await ports.outbox.flush(conversation.id);
    const begun = serverTimeNow();
    const outcome = () => ({ ms: serverTimeNow() - begun, ...(isRepeated && { resend: true }) });
    let published: Published;
    try {
      published = await publishCounted(attempt);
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
     * Whether a group message that has arrived is an unconfirmed text of this phone. If it was
     * fetched from the store, this confirms the text. If it came over the relay, it doesn't,
     * because the relay also delivers texts that the store refuses.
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
     * Sends a text again, with its old `seq` if it got one. `beginAgain` decides whether a failed
     * text moves to the end of the chat.
     */
    resendText(conversationId: string, id: MessageRowId, seq?: number): void {
      const conversation = conversationById(state, conversationId);
      const message = messageById(conversation, id);
      if (!conversation || !message) return;
      if (message.status === 'sending' && isHeldUp(conversationId)) {
        return void ports.outbox.fail(conversationId, id, 'ERR_RELAY_REFUSES');
      }

      // A text that the app had stopped trying to send gets the present time, as if it were newly
      // written.
      const ts = message.status === 'failed' ? serverTimeNow() : message.ts;
      const { mediaSendSeq } = waiting.beginAgain(conversationId, { ...message, ts });
      const reuseSeq = mediaSendSeq ?? seq;
      const conv = conversationId.slice(0, 8);
      trace('tx.resend', { id, conv, ts, ol: message.order?.l, reuse: reuseSeq });
      // Members of private groups identify a message by its original text, so that is sent first.
      // The edit follows.
      const text = conversation.kind === 'privacy' ? sourceTextOf(message) : message.text;
      ports.outbox.enqueue(conversationId, id, text);
      void deliver({ conversation, id, text, isRepeated: true, reuseSeq });
    },
  };
}

const areaOf = ({ groupId }: Conversation): string => (groupId ? '[group]' : '[chat]');

/** Describes why a text couldn't be sent. The outbox decides by this whether to try again. */
export function reasonOf(error: unknown): string {
  const { code, message } = Object(error) as { code?: unknown; message?: unknown };
  if (code) return `${code}: ${message ?? ''}`;
  return String(message || error || '发送失败');
}
