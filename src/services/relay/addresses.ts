import { concatBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { primitives } from '@/platform/primitives';

/**
 * A hybrid logical clock: server time in milliseconds, and a counter for events in the same
 * millisecond.
 */
export interface HlcStamp {
  l: number;
  c: number;
}

const SESSION_TAG = utf8ToBytes('quenda:session-addr:v1');
const GROUP_TAG = utf8ToBytes('quenda:group-addr:v1');

/**
 * Limits for the clock of a message: how far it may be ahead of the server's time, and its counter.
 * Clocks beyond them are ignored, because all devices in the chat follow the latest clock, and until
 * that time is reached, they no longer tell when a message was written. A phone whose date is set by
 * hand can be off by up to a day without its user noticing.
 */
const MOST_AHEAD_MS = 24 * 3_600_000;
const COUNTER_END = 2 ** 31;

/** The store address for the messages between two identities. Both sides compute the same one. */
export function sessionAddr(one: Uint8Array, other: Uint8Array): Uint8Array {
  const pair = isBelow(one, other) ? [one, other] : [other, one];
  return primitives.sha256(concatBytes(SESSION_TAG, ...pair));
}

export const groupAddr = (groupId: Uint8Array): Uint8Array =>
  primitives.sha256(concatBytes(GROUP_TAG, groupId));

export const isUsableStamp = ({ l, c }: HlcStamp, now: number): boolean =>
  l <= now + MOST_AHEAD_MS && c < COUNTER_END;

/** Negative when `a` is earlier. */
export const hlcCompare = (a: HlcStamp, b: HlcStamp): number => a.l - b.l || a.c - b.c;

export function hlcSendLocal(previous: HlcStamp, now: number): HlcStamp {
  const l = Math.max(previous.l, now);
  return l === previous.l ? after(previous) : { l, c: 0 };
}

const after = ({ l, c }: HlcStamp): HlcStamp =>
  c + 1 < COUNTER_END ? { l, c: c + 1 } : { l: l + 1, c: 0 };

export function hlcReceive(
  previous: HlcStamp,
  remoteL: number,
  remoteC: number,
  now: number,
): HlcStamp {
  const remote = { l: remoteL, c: remoteC };
  const known = isUsableStamp(remote, now) ? [previous, remote] : [previous];
  const l = Math.max(now, ...known.map((stamp) => stamp.l));
  const used = known.filter((stamp) => stamp.l === l).map((stamp) => stamp.c);
  return after({ l, c: Math.max(-1, ...used) });
}

/**
 * Writes a message's clock as six bytes of time and four of the counter. The bytes sort in the same
 * order as the clocks.
 */
export function hlcEncode10({ l, c }: HlcStamp): Uint8Array {
  const encoded = new Uint8Array(10);
  const view = new DataView(encoded.buffer);
  view.setUint16(0, Math.floor(l / 2 ** 32));
  view.setUint32(2, l % 2 ** 32);
  view.setUint32(6, c);
  return encoded;
}

function isBelow(one: Uint8Array, other: Uint8Array): boolean {
  const place = one.findIndex((byte, index) => byte !== other[index]);
  return place >= 0 && (one[place] ?? 0) < (other[place] ?? 0);
}
