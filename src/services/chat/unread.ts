import type { CallRecord, ChatMessage, Conversation } from './chat-records';

/** These calls were dealt with, here or on another device. */
export const CALL_RESULTS_NOT_UNREAD: ReadonlySet<CallRecord['result']> = new Set([
  'answered',
  'answered_elsewhere',
  'rejected',
]);

export function countsAsUnread({ fromMe, system, call }: ChatMessage): boolean {
  if (fromMe || system) return false;
  return !call || !(call.handled === true || CALL_RESULTS_NOT_UNREAD.has(call.result));
}

/** A watermark is the time up to which everything has been read. */
export const unreadCountOf = (messages: readonly ChatMessage[], watermark: number): number =>
  messages.filter((message) => message.ts > watermark && countsAsUnread(message)).length;

/** Whether unread messages can lie before those in memory. */
export const mayHideUnread = ({
  messages: [oldest],
  hasMore,
  lastReadTs = 0,
}: Conversation): boolean => hasMore && (!oldest || oldest.ts > lastReadTs);

/** Counts anew, after its messages or its watermark have changed. */
export function withUnread({ unreadBefore = 0, ...conversation }: Conversation): Conversation {
  const loaded = unreadCountOf(conversation.messages, conversation.lastReadTs ?? 0);
  return unreadBefore > 0 && mayHideUnread(conversation)
    ? { ...conversation, unread: loaded + unreadBefore, unreadBefore }
    : { ...conversation, unread: loaded };
}

/**
 * Everything is read. An own message is never unread, and may have its time from a clock that was ahead:
 * with it, what follows would count as read.
 */
export const watermarkFor = (messages: readonly ChatMessage[], watermark = 0): number =>
  messages.reduce((latest, { ts, fromMe }) => (fromMe ? latest : Math.max(latest, ts)), watermark);

/** The newest message is unread. Null when there is none that could be. */
export function watermarkForMarkUnread(messages: readonly ChatMessage[]): number | null {
  const countable = messages.filter(countsAsUnread);
  return countable.length > 0 ? watermarkFor(countable) - 1 : null;
}

/** What arrives in the open conversation is read at once. */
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
