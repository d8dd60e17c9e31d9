import { serverTimeNow } from '@/core/server-time';
import { b64ToBytes } from './bytes';
import type { PullCursor, PullReply } from './stored-messages';

/** Stores order messages by clocks of their senders, which may be ahead. */
const AHEAD_MS = 24 * 3_600_000;

/** Ten and sixteen bytes. */
const CLOCK = /^[a-z\d+/]{14}(==)?$/i;
const DEVICE = /^[a-z\d+/]{22}(==)?$/i;

/** Nothing for a damaged one, with which the store would refuse every pull from now on. */
export function receivedCursor(value: unknown): PullCursor | undefined {
  const { hlc, senderDeviceId, senderSeq } = Object(value) as Partial<Record<string, unknown>>;
  const parts = [
    [CLOCK, hlc],
    [DEVICE, senderDeviceId],
    [/^\d{1,20}$/, senderSeq],
  ] as const;
  const isWhole = parts.every(([form, part]) => typeof part === 'string' && form.test(part));
  return isWhole ? (value as PullCursor) : undefined;
}

/**
 * Where a page ends, if it can be so. Only messages lead a cursor on, and not far into the future: behind
 * a false one nothing would ever be found again.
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

export const isFarAhead = (cursor: PullCursor): boolean =>
  timeOf(cursor) > serverTimeNow() + AHEAD_MS;

/** The first six bytes of its clock, in milliseconds. */
const timeOf = ({ hlc }: PullCursor): number =>
  b64ToBytes(hlc)
    .subarray(0, 6)
    .reduce((time, byte) => time * 256 + byte, 0);
