import { serverTimeNow } from '@/core/server-time';

/** A relay message, or the envelope that was made of it. */
interface ClockedMessage {
  hlc?: { physicalTime: number } | { l: number };
  timestamp?: number;
}

/**
 * When a received message was written, as people see it. The clock never lies before a message that
 * its sender had read, so an answer isn't taken for read already. It is held to the present: a
 * message from the future would mark all that follow as read.
 */
export function displayTime({ hlc, timestamp }: ClockedMessage): number {
  const clock = hlc && ('l' in hlc ? hlc.l : hlc.physicalTime);
  const now = serverTimeNow();
  return Math.min(clock || timestamp || now, now);
}

/**
 * Where a received message counts as read. It can arrive under an older clock, that of a text which
 * overtook it or of its first attempt: by that alone, it would be read before anybody sees it. Nothing
 * proves the other time, so only this may hang on it.
 */
export const sentTime = (message: ClockedMessage): number =>
  Math.min(Math.max(displayTime(message), message.timestamp ?? 0), serverTimeNow());
