import { bodyOf, type Did, type DidHex, didHex } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { createKeyedQueue } from '@/lib/keyed-queue';
import type { MessageRowId } from '@/services/chat/chat-records';
import type { ReceiptExclusions } from '@/services/chat/codecs/payloads';
import {
  EMPTY_EXCLUSION_STATE,
  type ExclusionState,
  normalizeAndCap,
  noteAccepted,
  noteRejected,
  type ReceiptCache,
  type SeqRange,
} from '@/services/chat/messages/receipt-exclusions';
import {
  nameInChat,
  type PendingHead,
} from '@/services/relay/inbound/journal/create-pending-inbound-dao';
import {
  existingMessageIds,
  listPendingByPeer,
} from '@/services/relay/inbound/journal/pending-inbound-dao';
import { accountDbDidHex, dbWrite, getAccountDb } from '@/state/db/account-db';
import type { AccountDb } from '@/state/db/create-account-db';
import { createReceiptExclusionDao, type ReceiptKind } from './receipt-exclusion-dao';

const dao = createReceiptExclusionDao({ dbWrite });

export type ReceiptLedger = ReturnType<typeof createReceiptLedger>;

/**
 * Remembers which messages this device's receipts must leave out, because it refused them, can't get
 * them or doesn't show them yet. Also remembers what the peers' receipts have acknowledged: one that
 * can't be decrypted must not acknowledge more than that, because anybody could have changed its
 * unencrypted numbers.
 */
function createReceiptLedger() {
  /**
   * The messages that this device has refused or can't get, so receipts must not acknowledge them.
   * Listed by account and peer (outer keys) and by sending device (inner keys). Read from the
   * database once for each peer.
   */
  const known = new Map<string, Map<string, ExclusionState>>();
  const inTurn = createKeyedQueue();

  /** Runs one task at a time for each peer of an account. */
  async function withPeer<T>(
    peer: Did,
    task: (context: {
      db: AccountDb;
      peerHex: DidHex;
      states: Map<string, ExclusionState>;
    }) => Promise<T>,
  ): Promise<T> {
    const [account, db] = [accountDbDidHex(), getAccountDb()];
    if (!account || !db) {
      throw new Error('account library not open: receipt exclusions unavailable');
    }
    const peerHex = bodyOf(peer);
    const key = `${account}|${peerHex}`;
    return inTurn(key, async () => {
      const states = known.get(key) ?? (await dao.loadExclusionStates(db, peerHex));
      known.set(key, states);
      return task({ db, peerHex, states });
    });
  }

  const update = (
    peer: Did,
    deviceHex: string,
    change: (state: ExclusionState) => ExclusionState,
  ): Promise<void> =>
    withPeer(peer, async ({ db, peerHex, states }) => {
      const device = deviceHex.toLowerCase();
      const state = states.get(device) ?? EMPTY_EXCLUSION_STATE;
      const next = change(state);
      if (JSON.stringify(next) === JSON.stringify(state)) return;
      await dao.saveExclusionState(db, peerHex, device, next);
      states.set(device, next);
    });

  return {
    /**
     * Remembers that this device has refused a message. Fails if that can't be saved, because a
     * receipt would then claim that the message was shown.
     */
    recordRejected: (peer: Did, deviceHex: string, seq: number): Promise<void> =>
      update(peer, deviceHex, (state) => noteRejected(state, seq)),

    /** Remembers that this device can't get these messages any more. Never fails. */
    recordMissed: (peer: Did, deviceHex: string, missed: SeqRange): Promise<void> =>
      update(peer, deviceHex, (state) => ({
        ...state,
        ranges: normalizeAndCap([...state.ranges, missed]),
      })).catch(logFailure('[receipt-exclusion] missing messages not noted:')),

    /** Receipts no longer leave out the messages from `seq` to `end`. Never fails. */
    recordAccepted: (peer: Did, deviceHex: string, seq: number, end = seq): Promise<void> =>
      update(peer, deviceHex, (state) =>
        state.ranges.length > 0 || state.open ? noteAccepted(state, seq, end) : state,
      ).catch(logFailure('[receipt-exclusion] 记「收下」失败(只会少报,不影响消息):')),

    /**
     * Lists the peer's messages that this device has refused or not yet put into the chat: a
     * receipt must not acknowledge them. `isShown` tells whether a message is already in the chat,
     * even if it isn't saved yet.
     */
    exclusionsFor: (
      peer: Did,
      isShown: (id: MessageRowId) => boolean = () => false,
    ): Promise<ReceiptExclusions> =>
      withPeer(peer, async ({ db, states }) => {
        const ranges = new Map<string, SeqRange[]>();
        for (const [device, state] of states) ranges.set(device, [...state.ranges]);
        for (const { deviceHex, seq } of await unmerged(db, peer, isShown)) {
          const device = deviceHex.toLowerCase();
          ranges.set(device, [...(ranges.get(device) ?? []), [seq, seq]]);
        }
        const filled = Array.from(ranges).filter(([, own]) => own.length > 0);
        return new Map(filled.map(([device, own]) => [device, normalizeAndCap(own)]));
      }),

    async receiptCacheFor(
      peer: Did,
      deviceHex: string,
      kind: ReceiptKind,
    ): Promise<ReceiptCache | null> {
      const db = getAccountDb();
      return db && dao.loadReceiptCache(db, didHex(peer), deviceHex, kind);
    },

    async storeReceiptCache(
      peer: Did,
      deviceHex: string,
      kind: ReceiptKind,
      cache: ReceiptCache,
    ): Promise<void> {
      const db = getAccountDb();
      if (!db) throw new Error('account library not open: cannot store receipt cache');
      await dao.saveReceiptCache(db, didHex(peer), deviceHex, kind, cache);
    },
  };
}

/** The peer's messages that were decrypted but aren't in their conversation yet. */
async function unmerged(
  db: AccountDb,
  peer: Did,
  isShown: (id: MessageRowId) => boolean,
): Promise<PendingHead[]> {
  const opened = (await listPendingByPeer(db, peer)).filter(
    (message) => message.isOpened && !isShown(nameInChat(message)),
  );
  const shown = new Set(await existingMessageIds(db, opened));
  return opened.filter(({ id }) => !shown.has(id));
}

export const {
  recordRejected,
  recordMissed,
  recordAccepted,
  exclusionsFor,
  receiptCacheFor,
  storeReceiptCache,
} = createReceiptLedger();
