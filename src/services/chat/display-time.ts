import { serverTimeNow } from '@/core/server-clock';

/** Nobody corrects a clock that is less than two seconds off, so two can be this far apart. */
const APART_MS = 4000;

/** A relay message, or the envelope that was made of it. */
interface ClockedMessage {
  hlc?: { physicalTime: number } | { l: number };
  timestamp?: number;
}

/**
 * When a received message was written, as its sender has proven. The clock never lies before a message
 * that they had read, so an answer isn't taken for read already. It is held to the present: a message
 * from the future would mark all that follow as read. But not to the very moment in which it came, or
 * each own device had another time, and what is read on one would stay unread on the next.
 */
export function displayTime({ hlc, timestamp }: ClockedMessage): number {
  const clock = hlc && ('l' in hlc ? hlc.l : hlc.physicalTime);
  return Math.min(clock || timestamp || serverTimeNow(), latestTime());
}

/** What is later than this has its time from a clock that was wrong. */
export const latestTime = (): number => serverTimeNow() + APART_MS;

const DAY_MS = 24 * 3_600_000;

/** For what was stored. The phone's own clock may be behind, if not by a day. */
export const isFromFuture = (time: number): boolean => time > latestTime() + DAY_MS;

/**
 * A read mark from the database. A server that lied to a former version could leave one from the future,
 * and all that follows would count as read.
 */
export const storedReadMark = (time: number): number => (isFromFuture(time) ? latestTime() : time);

/**
 * When a received message left its sender, as people see it. It can come under an older clock, that of
 * a text which overtook it or of its first attempt, and by that alone would count as read before anybody
 * sees it. Nothing proves the other time: use it for the message in its chat only.
 */
export const sentTime = (message: ClockedMessage): number =>
  Math.min(Math.max(displayTime(message), message.timestamp ?? 0), latestTime());
