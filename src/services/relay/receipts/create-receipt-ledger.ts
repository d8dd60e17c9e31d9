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
import type { ReceiptKind } from './receipt-exclusion-dao';

/** Reads and writes what is stored about receipts in the signed-in identity's database. */
interface ReceiptStore {
  loadExclusionStates(peerHex: DidHex): Promise<Map<string, ExclusionState>>;
  saveExclusionState(peerHex: DidHex, deviceHex: string, state: ExclusionState): Promise<void>;
  loadReceiptCache(
    peerHex: DidHex,
    deviceHex: string,
    kind: ReceiptKind,
  ): Promise<ReceiptCache | null>;
  saveReceiptCache(
    peerHex: DidHex,
    deviceHex: string,
    kind: ReceiptKind,
    cache: ReceiptCache,
  ): Promise<void>;
  listPendingByPeer(peer: Did): Promise<PendingHead[]>;
  existingMessageIds(messages: readonly PendingHead[]): Promise<string[]>;
}

interface ReceiptLedgerPorts {
  /** The receipt data of the signed-in identity. Null while no database is open. */
  open(): { account: DidHex; store: ReceiptStore } | null;
}

export type ReceiptLedger = ReturnType<typeof createReceiptLedger>;

/**
 * Remembers which received messages this device's receipts must leave out, because it refused them
 * or doesn't show them yet. Also remembers what the peers' receipts have acknowledged: one that
 * can't be decrypted must not acknowledge more than that, because anybody could have changed its
 * unencrypted numbers.
 */
export function createReceiptLedger({ open }: ReceiptLedgerPorts) {
  /**
   * The messages that this device has refused, so receipts must not acknowledge them. Listed by
   * account and peer (outer keys) and by sending device (inner keys). Read from the database once
   * for each peer.
   */
  const known = new Map<string, Map<string, ExclusionState>>();
  const inTurn = createKeyedQueue();

  /** Runs one task at a time for each peer of an account. */
  async function withPeer<T>(
    peer: Did,
    task: (context: {
      store: ReceiptStore;
      peerHex: DidHex;
      states: Map<string, ExclusionState>;
    }) => Promise<T>,
  ): Promise<T> {
    const opened = open();
    if (!opened) throw new Error('account library not open: receipt exclusions unavailable');
    const { account, store } = opened;
    const peerHex = bodyOf(peer);
    const key = `${account}|${peerHex}`;
    return inTurn(key, async () => {
      const states = known.get(key) ?? (await store.loadExclusionStates(peerHex));
      known.set(key, states);
      return task({ store, peerHex, states });
    });
  }

  const update = (
    peer: Did,
    deviceHex: string,
    change: (state: ExclusionState) => ExclusionState,
  ): Promise<void> =>
    withPeer(peer, async ({ store, peerHex, states }) => {
      const device = deviceHex.toLowerCase();
      const state = states.get(device) ?? EMPTY_EXCLUSION_STATE;
      const next = change(state);
      if (JSON.stringify(next) === JSON.stringify(state)) return;
      await store.saveExclusionState(peerHex, device, next);
      states.set(device, next);
    });

  return {
    /**
     * Remembers that this device has refused a message. Fails if that can't be saved, because a
     * receipt would then claim that the message was shown.
     */
    recordRejected: (peer: Did, deviceHex: string, seq: number): Promise<void> =>
      update(peer, deviceHex, (state) => noteRejected(state, seq)),

    recordAccepted: (peer: Did, deviceHex: string, seq: number): Promise<void> =>
      update(peer, deviceHex, (state) =>
        state.ranges.length > 0 || state.open ? noteAccepted(state, seq) : state,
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
      withPeer(peer, async ({ store, states }) => {
        const ranges = new Map<string, SeqRange[]>();
        for (const [device, state] of states) ranges.set(device, [...state.ranges]);
        for (const { deviceHex, seq } of await unmerged(store, peer, isShown)) {
          const device = deviceHex.toLowerCase();
          ranges.set(device, [...(ranges.get(device) ?? []), [seq, seq]]);
        }
        const filled = Array.from(ranges).filter(([, own]) => own.length > 0);
        return new Map(filled.map(([device, own]) => [device, normalizeAndCap(own)]));
      }),

    receiptCacheFor: async (
      peer: Did,
      deviceHex: string,
      kind: ReceiptKind,
    ): Promise<ReceiptCache | null> =>
      (await open()?.store.loadReceiptCache(didHex(peer), deviceHex, kind)) ?? null,

    async storeReceiptCache(
      peer: Did,
      deviceHex: string,
      kind: ReceiptKind,
      cache: ReceiptCache,
    ): Promise<void> {
      const opened = open();
      if (!opened) throw new Error('account library not open: cannot store receipt cache');
      await opened.store.saveReceiptCache(didHex(peer), deviceHex, kind, cache);
    },
  };
}

/** The peer's messages that were decrypted but aren't in their conversation yet. */
async function unmerged(
  store: ReceiptStore,
  peer: Did,
  isShown: (id: MessageRowId) => boolean,
): Promise<PendingHead[]> {
  const opened = (await store.listPendingByPeer(peer)).filter(
    (message) => message.isOpened && !isShown(nameInChat(message)),
  );
  const shown = new Set(await store.existingMessageIds(opened));
  return opened.filter(({ id }) => !shown.has(id));
}
