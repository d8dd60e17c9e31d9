import type { CallRecord, ChatMessage, Conversation } from './chat-records';

/** The results of calls that were answered or rejected, on this device or another one. */
export const CALL_RESULTS_NOT_UNREAD: ReadonlySet<CallRecord['result']> = new Set([
  'answered',
  'answered_elsewhere',
  'rejected',
]);

export function countsAsUnread({ fromMe, system, call }: ChatMessage): boolean {
  if (fromMe || system) return false;
  return !call || !(call.handled === true || CALL_RESULTS_NOT_UNREAD.has(call.result));
}

/** Counts the unread messages. The watermark is the time up to which everything was read. */
export const unreadCountOf = (messages: readonly ChatMessage[], watermark: number): number =>
  messages.filter((message) => message.ts > watermark && countsAsUnread(message)).length;

/** Whether there can be unread messages older than those in memory. */
export const mayHideUnread = ({
  messages: [oldest],
  hasMore,
  lastReadTs = 0,
}: Conversation): boolean => hasMore && (!oldest || oldest.ts > lastReadTs);

/** Counts the unread messages again after the messages or the read position have changed. */
export function withUnread({ unreadBefore = 0, ...conversation }: Conversation): Conversation {
  const loaded = unreadCountOf(conversation.messages, conversation.lastReadTs ?? 0);
  return unreadBefore > 0 && mayHideUnread(conversation)
    ? { ...conversation, unread: loaded + unreadBefore, unreadBefore }
    : { ...conversation, unread: loaded };
}

/**
 * The read position once all messages are read. Own messages are ignored: they are never unread,
 * and the time of one written with a fast clock would mark later messages as read.
 */
export const watermarkFor = (messages: readonly ChatMessage[], watermark = 0): number =>
  messages.reduce((latest, { ts, fromMe }) => (fromMe ? latest : Math.max(latest, ts)), watermark);

/** The read position that makes the newest message unread. Null if no message can be unread. */
export function watermarkForMarkUnread(messages: readonly ChatMessage[]): number | null {
  const countable = messages.filter(countsAsUnread);
  return countable.length > 0 ? watermarkFor(countable) - 1 : null;
}

/**
 * The read position after a message has arrived. If its conversation is open, the message counts as
 * read at once.
 */
export const watermarkAfterIncoming = (watermark: number, ts: number, isOpen: boolean): number =>
  isOpen ? Math.max(watermark, ts) : watermark;

interface UnreadEntry {
  unread: number;
  countsTowardTotal?: boolean;
}

export const totalUnreadOf = (entries: readonly UnreadEntry[]): number =>
  entries
    .filter(({ countsTowardTotal }) => countsTowardTotal !== false)
    .reduce((sum, { unread }) => sum + unread, 0);
