import { serverTimeNow } from '@/core/server-clock';
import { b64ToBytes, bytesToB64 } from './bytes';
import type { PullCursor, PullReply } from './stored-messages';

/**
 * How far a cursor may lie in the future. It has the time of the last fetched message, which comes
 * from the sender's clock, and that may be fast.
 */
const AHEAD_MS = 24 * 3_600_000;

/** `CLOCK` matches the base64 of a clock's 10 bytes, `DEVICE` that of a device id's 16 bytes. */
const CLOCK = /^[a-z\d+/]{14}(==)?$/i;
const DEVICE = /^[a-z\d+/]{22}(==)?$/i;
const MOST_SEQ = 2n ** 64n - 1n;

/**
 * Reads a stored or received cursor. Undefined if it is damaged, because the store would refuse
 * every pull with it.
 */
export function receivedCursor(value: unknown): PullCursor | undefined {
  const { hlc, senderDeviceId, senderSeq } = Object(value) as Partial<Record<string, unknown>>;
  const parts = [
    [CLOCK, hlc],
    [DEVICE, senderDeviceId],
    [/^\d{1,20}$/, senderSeq],
  ] as const;
  const isWhole = parts.every(([form, part]) => typeof part === 'string' && form.test(part));
  if (!isWhole || BigInt(`${senderSeq}`) > MOST_SEQ) return undefined;
  return isExact(`${hlc}`) && isExact(`${senderDeviceId}`) ? (value as PullCursor) : undefined;
}

/**
 * Whether strict servers accept this base64 too. They require that the last letter's spare bits are
 * 0.
 */
const isExact = (text: string): boolean => bytesToB64(b64ToBytes(text)).startsWith(text);

/**
 * The cursor after a page, if it is plausible: the page must have messages, and a cursor far in the
 * future is only right if a message has such a time. With a false cursor, the store would never
 * find another message.
 */
export function cursorBehind(
  { messages = [], maxPullIndex }: Partial<PullReply>,
  before: PullCursor | undefined,
): PullCursor | undefined {
  const cursor = receivedCursor(maxPullIndex);
  if (!cursor || messages.length === 0) return undefined;
  const clocks = messages.map((message) => Number(message?.hlc?.physicalTime) || 0);
  const latest = Math.max(before ? timeOf(before) : 0, ...clocks);
  return timeOf(cursor) <= latest || !isFarAhead(cursor) ? cursor : undefined;
}

export const isFarAhead = (cursor: PullCursor, aheadMs = AHEAD_MS): boolean =>
  timeOf(cursor) > serverTimeNow() + aheadMs;

/** The time of a cursor in milliseconds. It is in the first six bytes of the clock. */
const timeOf = ({ hlc }: PullCursor): number =>
  b64ToBytes(hlc)
    .subarray(0, 6)
    .reduce((time, byte) => time * 256 + byte, 0);
