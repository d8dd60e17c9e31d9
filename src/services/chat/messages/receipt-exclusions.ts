import type { ReceiptExclusions, ReceiptMark } from '@/services/chat/codecs/payloads';

export type { ReceiptMark } from '@/services/chat/codecs/payloads';

/**
 * A receipt lists the messages that its sender refused, can't get or doesn't show yet, in at most
 * this many ranges for each device that sent them.
 */
export const MAX_EXCLUSION_RANGES = 255;

/**
 * For how many of this identity's devices a peer's receipts are remembered. Nobody has so many, but
 * a peer could otherwise name new ones in each receipt and fill the database.
 */
const MAX_OWN_DEVICES = 100;

/** A range of sequence numbers, both ends included. */
export type SeqRange = readonly [from: number, to: number];

/**
 * The messages from one sender's device that this device refused or can't get, and must not
 * acknowledge in its receipts.
 */
export interface ExclusionState {
  /**
   * The sequence numbers of messages that this device refused because their sender may not write to
   * the user, and of those that it can't get. The ranges ascend and never touch each other.
   */
  ranges: readonly SeqRange[];
  /**
   * Whether the last message was refused because its sender may not write to the user. If the next
   * one is refused too, any messages missing between the two count as refused.
   */
  open: boolean;
}

export const EMPTY_EXCLUSION_STATE: ExclusionState = { ranges: [], open: false };

export const isExcluded = (ranges: readonly SeqRange[], seq: number): boolean =>
  ranges.some(([from, to]) => from <= seq && seq <= to);

export const normalizeAndCap = (ranges: readonly SeqRange[]): SeqRange[] => cap(normalize(ranges));

export function noteRejected({ ranges, open }: ExclusionState, seq: number): ExclusionState {
  if (isExcluded(ranges, seq)) return { ranges, open: true };
  const last = ranges.at(-1);
  const added: SeqRange = open && last && seq > last[1] ? [last[0], seq] : [seq, seq];
  return { ranges: normalizeAndCap([...ranges, added]), open: true };
}

export function noteAccepted({ ranges }: ExclusionState, seq: number, end = seq): ExclusionState {
  const split = ranges.flatMap((range): SeqRange[] => {
    const [from, to] = range;
    if (to < seq || end < from) return [range];
    const parts: SeqRange[] = [
      [from, seq - 1],
      [end + 1, to],
    ];
    return parts.filter(([first, last]) => first <= last);
  });
  return { ranges: cap(split), open: false };
}

/** Joins ranges that overlap or touch. */
function normalize(ranges: readonly SeqRange[]): SeqRange[] {
  const joined: SeqRange[] = [];
  for (const [from, to] of [...ranges].sort((a, b) => a[0] - b[0])) {
    const last = joined.at(-1);
    if (last && from <= last[1] + 1) joined[joined.length - 1] = [last[0], Math.max(last[1], to)];
    else joined.push([from, to]);
  }
  return joined;
}

/**
 * Joins ranges until there are few enough, those with the smallest gaps first. The messages in the
 * gaps then stay unacknowledged, which is better than acknowledging a refused one.
 */
function cap(ranges: readonly SeqRange[]): SeqRange[] {
  const kept = [...ranges];
  while (kept.length > MAX_EXCLUSION_RANGES) {
    const gaps = kept.slice(1).map(([from], index) => from - (kept[index]?.[1] ?? from));
    const at = gaps.indexOf(gaps.reduce((a, b) => Math.min(a, b)));
    const [[from], [, to]] = kept.slice(at, at + 2) as [SeqRange, SeqRange];
    kept.splice(at, 2, [from, to]);
  }
  return kept;
}

export interface Receipt {
  marks: readonly ReceiptMark[];
  exclusions: ReceiptExclusions;
}

/**
 * What the receipts from one device of a peer have acknowledged so far. Only receipts that could be
 * decrypted count.
 */
export interface ReceiptCache {
  /**
   * For each of the user's devices, the number of its last message that the peer's device has
   * acknowledged.
   */
  w: ReadonlyMap<string, number>;
  /**
   * The messages that the peer's device had refused or didn't show yet, according to its last
   * receipt.
   */
  exclusions: ReceiptExclusions;
}

/**
 * Decides which messages a receipt acknowledges. One that can't be decrypted acknowledges no more
 * than earlier receipts did, because anybody could have changed its unencrypted numbers.
 */
export function resolveReceiptApply(received: {
  decoded: { marks: readonly ReceiptMark[]; exclusions?: ReceiptExclusions } | null;
  ackMarks: readonly ReceiptMark[] | null;
  cached?: ReceiptCache | null;
}): { apply: Receipt | null; cache?: ReceiptCache } {
  const { decoded, ackMarks, cached } = received;
  if (!decoded) {
    const marks = (ackMarks ?? []).flatMap(({ deviceHex, seq }) => {
      const known = cached?.w.get(deviceHex.toLowerCase());
      return known === undefined ? [] : { deviceHex, seq: Math.min(seq, known) };
    });
    return { apply: cached && marks.length > 0 ? { marks, exclusions: cached.exclusions } : null };
  }

  const { marks, exclusions = new Map() } = decoded;
  const highest = highestByDevice(marks, cached?.w);
  const cache = { w: new Map([...highest].slice(0, MAX_OWN_DEVICES)), exclusions };
  return { apply: marks.length > 0 ? { marks, exclusions } : null, cache };
}

/**
 * `marks` and `known` say up to which number each device's messages are acknowledged. Returns the
 * highest number for each device. The keys are device ids in lower case.
 */
export function highestByDevice(
  marks: readonly ReceiptMark[],
  known: ReadonlyMap<string, number> = new Map(),
): Map<string, number> {
  const highest = new Map(known);
  for (const { deviceHex, seq } of marks) {
    const device = deviceHex.toLowerCase();
    highest.set(device, Math.max(highest.get(device) ?? 0, seq));
  }
  return highest;
}
