import type { DidHex } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import type {
  ExclusionState,
  ReceiptCache,
  SeqRange,
} from '@/services/chat/messages/receipt-exclusions';
import type { AccountDb } from '@/state/db/create-account-db';

export type ReceiptKind = 'delivered' | 'read';

interface ReceiptExclusionDaoPorts {
  dbWrite<T>(task: () => Promise<T>): Promise<T>;
}

/**
 * Stores which messages receipts must leave out, in the identity's database. Reads wait in the same
 * queue as writes, so that they see every earlier one. Ids are hex in upper or lower case.
 */
export function createReceiptExclusionDao({ dbWrite }: ReceiptExclusionDaoPorts) {
  return {
    /**
     * Reads which messages the receipts to this peer must not acknowledge, for each of the peer's
     * devices. A device with a damaged record is missing.
     */
    loadExclusionStates: (db: AccountDb, peerHex: DidHex): Promise<Map<string, ExclusionState>> =>
      dbWrite(async () => {
        const rows = await db.getAllAsync<{ sender_dev: string; ranges: string; open: number }>(
          'SELECT sender_dev, ranges, open FROM receipt_exclusion WHERE peer_hex = ?',
          [peerHex.toLowerCase()],
        );
        const states = new Map<string, ExclusionState>();
        for (const { sender_dev, ranges: text, open } of rows) {
          const ranges = parseRanges(text);
          if (ranges) states.set(sender_dev.toLowerCase(), { ranges, open: open !== 0 });
          else {
            const device = sender_dev.slice(0, 8);
            console.warn('[receipt-exclusion] 区间 JSON 损坏,按无记录处理', device);
          }
        }
        return states;
      }),

    saveExclusionState: (
      db: AccountDb,
      peerHex: DidHex,
      deviceHex: string,
      { ranges, open }: ExclusionState,
    ): Promise<void> =>
      dbWrite(async () => {
        await db.runAsync(
          `INSERT INTO receipt_exclusion (peer_hex, sender_dev, ranges, open) VALUES (?, ?, ?, ?)
           ON CONFLICT (peer_hex, sender_dev) DO UPDATE SET
             ranges = excluded.ranges,
             open = excluded.open`,
          [peerHex.toLowerCase(), deviceHex.toLowerCase(), JSON.stringify(ranges), open ? 1 : 0],
        );
      }),

    /**
     * Reads which messages a peer has acknowledged. Null if there is no record, or a damaged one.
     */
    loadReceiptCache: (
      db: AccountDb,
      peerHex: DidHex,
      deviceHex: string,
      kind: ReceiptKind,
    ): Promise<ReceiptCache | null> =>
      dbWrite(async () => {
        const row = await db.getFirstAsync<{ w: string; exclusions: string }>(
          'SELECT w, exclusions FROM receipt_cache WHERE peer_hex = ? AND ack_dev = ? AND kind = ?',
          [peerHex.toLowerCase(), deviceHex.toLowerCase(), kind],
        );
        return row && cacheOf(row.w, row.exclusions);
      }),

    saveReceiptCache: (
      db: AccountDb,
      peerHex: DidHex,
      deviceHex: string,
      kind: ReceiptKind,
      { w, exclusions }: ReceiptCache,
    ): Promise<void> =>
      dbWrite(async () => {
        await db.runAsync(
          `INSERT INTO receipt_cache (peer_hex, ack_dev, kind, w, exclusions) VALUES (?, ?, ?, ?, ?)
           ON CONFLICT (peer_hex, ack_dev, kind) DO UPDATE SET
             w = excluded.w,
             exclusions = excluded.exclusions`,
          [peerHex.toLowerCase(), deviceHex.toLowerCase(), kind, textOf(w), textOf(exclusions)],
        );
      }),
  };
}

/** Reads ranges of sequence numbers. Null if the text is damaged. */
export function parseRanges(text: string): SeqRange[] | null {
  try {
    const ranges: unknown = JSON.parse(text);
    return isRanges(ranges) ? ranges : null;
  } catch {
    return null;
  }
}

function cacheOf(w: string, exclusions: string): ReceiptCache | null {
  try {
    const marks = Object.entries(JSON.parse(w) as object);
    const ranges = Object.entries(JSON.parse(exclusions) as object);
    const isWhole =
      marks.every(([, seq]) => Number.isFinite(seq)) && ranges.every(([, each]) => isRanges(each));
    return isWhole
      ? { w: byDevice<number>(marks), exclusions: byDevice<SeqRange[]>(ranges) }
      : null;
  } catch (error) {
    logFailure('[receipt-cache] JSON 损坏,按无缓存处理')(error);
    return null;
  }
}

const byDevice = <T>(entries: [string, T][]): Map<string, T> =>
  new Map(entries.map(([deviceHex, value]) => [deviceHex.toLowerCase(), value]));

const textOf = (values: ReadonlyMap<string, unknown>): string =>
  JSON.stringify(Object.fromEntries(values));

const isRanges = (value: unknown): value is SeqRange[] =>
  Array.isArray(value) &&
  value.every(
    (range) => Array.isArray(range) && range.length === 2 && range.every(Number.isFinite),
  );
