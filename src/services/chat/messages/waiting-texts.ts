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
  /** Resolves when it is written, or can't be. */
  writeMessage(conversationId: string, message: ChatMessage): Promise<void>;
}

/**
 * Keeps own texts in the order in which they were written, whatever becomes of their attempts:
 *
 *   written ──> at the end, behind whatever comes in
 *                 ├─ sealed, or a later one is ──> its place for good, the same on every phone
 *                 └─ given up ───────────────────> where it stands, once none before it waits
 */
export function createWaitingTexts(state: MessageState, { writeMessage }: WaitingTextsPorts) {
  const messagesOf = (conversationId: string) =>
    conversationById(state, conversationId)?.messages ?? [];
  const waitingIn = (conversationId: string) => messagesOf(conversationId).filter(isWaiting);

  /** Puts a message where its order says, in place of the one with the former id. */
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
     * One that was given up without a place goes to the end. So does one that a group has refused: in its
     * former place, nobody would see it above what was said meanwhile. It keeps its number, by which phones
     * that have heard it know it again.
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

    /** For `TextAttempt`. The text itself gets its place with the number that it is sealed under. */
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

    /** Texts that nobody sends any more stay behind, while the conversation goes on. */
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
