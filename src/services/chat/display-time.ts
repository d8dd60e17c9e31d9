import { serverTimeNow } from '@/core/server-clock';

/**
 * How far the clocks of two devices can be apart, because clocks that are less than two seconds off
 * aren't corrected.
 */
export const CLOCKS_APART_MS = 4000;

/**
 * A message in the relay's format, whose clock has its time in `physicalTime`, or in the app's,
 * where that is `l`.
 */
interface ClockedMessage {
  hlc?: { physicalTime: number } | { l: number };
  timestamp?: number;
}

/**
 * The time at which a message was written, by its sender's clock, but at most `latestTime`. An
 * answer doesn't have an earlier one than the message that it answers. Times before 1970 count as
 * 1970, because a date can't be made from every negative number.
 */
export function displayTime({ hlc, timestamp }: ClockedMessage): number {
  const clock = hlc && ('l' in hlc ? hlc.l : hlc.physicalTime);
  const time = clock || timestamp || serverTimeNow();
  return Math.min(Math.max(time, 0), latestTime());
}

/**
 * The latest time that a message can have. A later one must come from a wrong clock, and reading
 * that message would mark newer ones as read, too. The limit lies a few seconds ahead: if it were
 * the present, a message's time could differ between devices, and a message read on one could stay
 * unread on another.
 */
export const latestTime = (): number => serverTimeNow() + CLOCKS_APART_MS;

const DAY_MS = 24 * 3_600_000;

/**
 * Whether a stored time lies in the future. A day is tolerated, because the phone's own clock may
 * be slow.
 */
export const isFromFuture = (time: number): boolean => time > latestTime() + DAY_MS;

/**
 * Corrects a read position from the database. Under a former version, a wrong server time could
 * leave one in the future, and all new messages would count as read.
 */
export const storedReadMark = (time: number): number => (isFromFuture(time) ? latestTime() : time);

/**
 * The time to show for a message: when it left its sender. The message's clock can be older,
 * because it is set at the first attempt to send, and the message may have waited long after that.
 * Nothing proves the shown time, so use it only where a false one does little harm.
 */
export const sentTime = (message: ClockedMessage): number =>
  Math.min(Math.max(displayTime(message), message.timestamp ?? 0), latestTime());
