import type { ChatMessage, Conversation, MessageOrder } from './chat-records';
import { latestTime } from './display-time';

type Ordered = Pick<ChatMessage, 'order' | 'ts'>;

/** Stands for the device in the order of what was made here and has no number yet. */
export const MADE_HERE = '~~';

/** Stands for the clock of own texts that wait to be sent. They are behind all else, also in the database. */
const AT_THE_END = 2 ** 52;

export const isWaiting = ({ order }: Ordered): boolean =>
  order?.l === AT_THE_END && order.dev === MADE_HERE;

/** Behind whatever waits there already. Numbers begin anew with each start of the app, times don't. */
export function orderAtTheEnd(messages: readonly Ordered[], ts: number, seq: number): MessageOrder {
  const last = messages.at(-1)?.order;
  const c = last?.l === AT_THE_END ? Math.max(ts, last.c + 1) : ts;
  return { l: AT_THE_END, c, dev: MADE_HERE, seq };
}

/** Also the key at which the next older page begins. */
export const orderOf = ({ order, ts }: Ordered): MessageOrder =>
  order ?? { l: ts, c: 0, dev: MADE_HERE, seq: 0 };

/** The oldest message first. The database sorts in the same way. */
export function cmpMessage(a: Ordered, b: Ordered): number {
  const [x, y] = [orderOf(a), orderOf(b)];
  return x.l - y.l || x.c - y.c || compareTexts(x.dev, y.dev) || x.seq - y.seq;
}

/**
 * As lists of chats show it, which tell what happened last: own messages that wait stand behind those
 * that came since, and one that was overtaken before what is long read. A time that is yet to come, from
 * a clock that was ahead, says nothing.
 */
export function newestMessage(messages: readonly ChatMessage[]): ChatMessage | undefined {
  const latest = latestTime();
  return messages.reduce<ChatMessage | undefined>(
    (newest, message) =>
      newest && newest.ts > message.ts && newest.ts <= latest ? newest : message,
    undefined,
  );
}

/** Behind those with the same order. */
export const insertSorted = (
  messages: readonly ChatMessage[],
  message: ChatMessage,
): ChatMessage[] => [...messages, message].sort(cmpMessage);

/**
 * Scrolling back loads what lies before the oldest message here. Were a new one the oldest, all that
 * lies between would be left out, so it waits in the database for its page.
 */
export function insertLoaded(
  { messages, hasMore }: Pick<Conversation, 'messages' | 'hasMore'>,
  message: ChatMessage,
): ChatMessage[] {
  const [oldest] = messages;
  const isOfOlderPage = hasMore && oldest && cmpMessage(message, oldest) < 0;
  if (isOfOlderPage) return messages;
  // A conversation is in order, and thousands may come in, nearly all of them behind the others.
  const newest = messages.at(-1);
  const isNewest = newest && cmpMessage(newest, message) <= 0;
  return isNewest ? [...messages, message] : insertSorted(messages, message);
}

const compareTexts = (a: string, b: string): number => (a === b ? 0 : a < b ? -1 : 1);
