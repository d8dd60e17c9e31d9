import type { MessageState } from '@/core/message-state';
import type { ChatMessage, MessageOrder, MessageRowId } from '@/services/chat/chat-records';
import {
  insertSorted,
  isWaiting,
  MADE_HERE,
  orderAtTheEnd,
  orderOf,
} from '@/services/chat/message-order';
import { isRefusedByGroup } from '@/services/chat/outbox-policy';
import { conversationById, messageById } from './in-memory';

type Clock = Pick<MessageOrder, 'l' | 'c'>;

interface WaitingTextsPorts {
  /** Writes the message to the database. Resolves when that is done or has failed. */
  writeMessage(conversationId: string, message: ChatMessage): Promise<void>;
}

/**
 * Keeps own texts in the order in which they were written, even if some attempts fail:
 *
 *   written ──> last in the conversation, behind all incoming messages
 *                 ├─ this text or a later one is encrypted ──> final position on every phone
 *                 └─ given up ──> stays where it is, once no earlier text waits
 */
export function createWaitingTexts(state: MessageState, { writeMessage }: WaitingTextsPorts) {
  const messagesOf = (conversationId: string) =>
    conversationById(state, conversationId)?.messages ?? [];
  const waitingIn = (conversationId: string) => messagesOf(conversationId).filter(isWaiting);

  /**
   * Puts a message where its `order` belongs in the chat. If the message has got a new id,
   * `formerId` is the one under which the chat still has it.
   */
  function place(
    conversationId: string,
    message: ChatMessage,
    formerId: MessageRowId = message.id,
  ): void {
    state.replace(conversationId, (conversation) => {
      const others = conversation.messages.filter(({ id }) => id !== formerId);
      return { ...conversation, messages: insertSorted(others, message) };
    });
  }

  const endOf = (conversationId: string, ts: number, seq: number): MessageOrder =>
    orderAtTheEnd(messagesOf(conversationId), ts, seq);

  return {
    place,
    endOf,

    /**
     * Prepares a text for another round of attempts. It moves to the end of the chat if it was
     * given up before it was encrypted. It also moves there if it failed because the user was muted
     * in the group or wasn't a member: nobody would notice it in its old position. It keeps its
     * number, so that phones which received the first attempt recognise it.
     */
    beginAgain(conversationId: string, { error = '', ...message }: ChatMessage): ChatMessage {
      const { ts, order, status } = message;
      const isPlaced = order !== undefined && order.dev !== MADE_HERE;
      const isRefused = isRefusedByGroup(error);
      const goesToEnd = status === 'failed' && order && (isRefused || !isPlaced);
      const again: ChatMessage = {
        ...{ ...message, status: 'sending' },
        ...(isRefused && isPlaced && { mediaSendSeq: order.seq }),
        ...(goesToEnd && { order: endOf(conversationId, ts, order.seq) }),
      };
      place(conversationId, again);
      void writeMessage(conversationId, again);
      return again;
    },

    /**
     * Returns the clock with which to send a text, as `TextAttempt.takeClock` describes. Earlier
     * texts that still wait get their clocks first, and move to their places in the chat. This text
     * moves later, when `TextAttempt.keepOrder` is called.
     */
    async takeClock(
      conversationId: string,
      id: MessageRowId,
      next: () => Promise<Clock>,
    ): Promise<Clock> {
      for (;;) {
        const own = messageById(conversationById(state, conversationId), id);
        if (own?.order && !isWaiting(own)) return { l: own.order.l, c: own.order.c };
        const [first] = waitingIn(conversationId);
        const clock = await next();
        if (!own || !first || first.id === id) return clock;

        const current = messageById(conversationById(state, conversationId), first.id);
        if (!current || !isWaiting(current)) continue;
        const placed = { ...current, order: { ...orderOf(current), ...clock } };
        place(conversationId, placed);
        void writeMessage(conversationId, placed);
      }
    },

    /**
     * Gives a final position to texts that the app no longer tries to send, so that later messages
     * can follow them.
     */
    leaveGivenUp(conversationId: string): void {
      for (const message of waitingIn(conversationId)) {
        if (message.status === 'sending' || message.status === 'translating') return;
        const before = messagesOf(conversationId).findLast((entry) => !isWaiting(entry));
        const { l, c, seq } = before ? orderOf(before) : { l: message.ts, c: 0, seq: 0 };
        const placed = { ...message, order: { l, c, dev: MADE_HERE, seq: seq + 1 } };
        place(conversationId, placed);
        void writeMessage(conversationId, placed);
      }
    },
  };
}
