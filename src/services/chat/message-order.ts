import type { ChatMessage, Conversation, MessageOrder } from './chat-records';
import { latestTime } from './display-time';

type Ordered = Pick<ChatMessage, 'order' | 'ts'>;

/**
 * Stands in place of the device's id in the order of messages that were made on this device and
 * have no number, such as notices and texts that aren't sent yet.
 */
export const MADE_HERE = '~~';

/**
 * The clock of own texts that wait to be sent. It sorts them behind all other messages, also in the
 * database.
 */
const AT_THE_END = 2 ** 52;

/**
 * A message that comes this much later than its sender's next one moves its chat up in the list,
 * because the user might overlook it otherwise. Texts that a relay has lost are usually faster: they
 * are sent again once the next one was received, in groups once it was read.
 */
const LATE_MS = 3_600_000;

export const isWaiting = ({ order }: Ordered): boolean =>
  order?.l === AT_THE_END && order.dev === MADE_HERE;

/**
 * The position behind all texts that already wait to be sent. It contains the time because `seq`
 * only counts from the last start of the app.
 */
export function orderAtTheEnd(messages: readonly Ordered[], ts: number, seq: number): MessageOrder {
  const last = messages.at(-1)?.order;
  const c = last?.l === AT_THE_END ? Math.max(ts, last.c + 1) : ts;
  return { l: AT_THE_END, c, dev: MADE_HERE, seq };
}

/**
 * The position of a message in its conversation. Older pages are loaded from the position of the
 * oldest message in memory.
 */
export const orderOf = ({ order, ts }: Ordered): MessageOrder =>
  order ?? { l: ts, c: 0, dev: MADE_HERE, seq: 0 };

/** Sorts the oldest message first. The database must sort in the same way. */
export function cmpMessage(a: Ordered, b: Ordered): number {
  const [x, y] = [orderOf(a), orderOf(b)];
  return x.l - y.l || x.c - y.c || compareTexts(x.dev, y.dev) || x.seq - y.seq;
}

/**
 * The message that the list of chats shows. It is chosen by time rather than by position, because
 * texts that wait to be sent stand last although newer messages may have arrived, and a late
 * message can stand above older ones. A message with a time in the future, which comes from a wrong
 * clock, counts as the newest only until the next one. A message that its sender's next one has
 * overtaken, for example because a relay had lost it, doesn't count as newer than that one, unless
 * it comes much later.
 */
export function newestMessage(messages: readonly ChatMessage[]): ChatMessage | undefined {
  const latest = latestTime();
  return messages.reduce<ChatMessage | undefined>(
    (newest, message) =>
      newest && newest.ts > message.ts && newest.ts <= latest && !isOvertaken(newest, message)
        ? newest
        : message,
    undefined,
  );
}

/** Whether a message has come a little later than the next one that its sender has written. */
const isOvertaken = ({ order, ts }: Ordered, next: Ordered): boolean =>
  order !== undefined &&
  order.dev !== MADE_HERE &&
  order.dev === next.order?.dev &&
  ts - next.ts < LATE_MS;

/** Inserts the message behind others with the same order. */
export const insertSorted = (
  messages: readonly ChatMessage[],
  message: ChatMessage,
): ChatMessage[] => [...messages, message].sort(cmpMessage);

/**
 * Adds a message to those in memory. One that is older than all of them is left out: scrolling back
 * continues from the oldest message in memory, and would skip everything in between. It appears
 * when the user scrolls back to its page.
 */
export function insertLoaded(
  { messages, hasMore }: Pick<Conversation, 'messages' | 'hasMore'>,
  message: ChatMessage,
): ChatMessage[] {
  const [oldest] = messages;
  const isOfOlderPage = hasMore && oldest && cmpMessage(message, oldest) < 0;
  if (isOfOlderPage) return messages;
  // The place is searched from the end because thousands of messages can arrive in a row, nearly all
  // of them newest, or older only than a text that came first or waits to be sent.
  const place = messages.findLastIndex((other) => cmpMessage(other, message) <= 0) + 1;
  return [...messages.slice(0, place), message, ...messages.slice(place)];
}

const compareTexts = (a: string, b: string): number => (a === b ? 0 : a < b ? -1 : 1);
