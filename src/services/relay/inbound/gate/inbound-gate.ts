import { bytesToHex } from '@noble/hashes/utils.js';
import { chatDiag } from '@/core/message-deps';
import { serverTimeNow } from '@/core/server-clock';
import { countSync, timed } from '@/diagnostics/sync-timing';
import { breathe, createBreather } from '@/lib/breather';
import type { DidHex } from '@/lib/did';
import { saveChainProgress } from '@/services/e2ee/ratchet-store';
import { isHeadAltered } from '@/services/relay/head-nonce';
import { isSelfSyncContent } from '@/services/relay/inbound/inbound-kinds';
import { peerDeviceAddress, type RelayEnvelope } from '@/services/relay/inbound/relay-envelope';
import { isOwnEcho, messageNotForDevice } from '@/services/relay/wire-bundle';
import { isReceiptType } from '@/services/wire/message-kinds';
import { createBypassBackoff } from './bypass-backoff';
import { sortByOrder } from './envelope-order';
import {
  type Chain,
  type ChainName,
  chainsWithGap,
  forgetChains,
  type GateKey,
  openChain,
  placeOf,
} from './gate-chains';
import { type GateRun, hasMoreInTurn, isStillWaiting, type Placed, runChain } from './run-chain';

/**
 * Received messages after sorting and decrypting. The caller has to call `commit` once they are
 * saved, or `abort` if saving fails.
 */
export interface GatedBatch {
  /**
   * The messages that needn't wait for others, in the order of the conversation. Those that
   * couldn't be decrypted have no plaintext.
   */
  messages: RelayEnvelope[];
  /** Whether messages wait for one that hasn't arrived. */
  gapPending: boolean;
  /**
   * The messages, except receipts, that were pulled from the store but still wait for an earlier
   * one. Undefined if there are none.
   */
  pendingOnPage?: ReadonlySet<RelayEnvelope>;
  /**
   * Whether the batch was interrupted for something urgent. It has to be passed in again for the
   * rest.
   */
  isCutShort: boolean;
  /**
   * Saves which messages were taken in, so that they aren't accepted twice. Only the first call of
   * `commit` or `abort` has an effect.
   */
  commit(): Promise<void>;
  /**
   * Forgets that the batch's messages were taken in, so that they are accepted when they come
   * again.
   */
  abort(): void;
}

export interface GateOptions {
  /**
   * Set if the messages are a page from the store. `peer` is the other person in the conversation.
   */
  page?: { peer: DidHex; reachedEnd: boolean };
  /**
   * Handles a call signal before its turn. If this is missing or fails, `gatedProcess` returns the
   * signal with the other messages.
   */
  onCallSignal?: ((envelope: RelayEnvelope) => Promise<void>) | undefined;
  /**
   * Asked after each message, but only if all messages belong to one chain. If it returns true, the
   * batch ends there, because something urgent, such as sending a text, waits for the session lock.
   */
  mustGiveWay?(): boolean;
}

const backoff = createBypassBackoff(() => serverTimeNow());

/**
 * Sorts the messages of each device in the order in which they were sent, decrypts them and drops
 * repeats. Calls and some notices may come before their turn. Runs within the session lock.
 */
export async function gatedProcess(
  envelopes: readonly RelayEnvelope[],
  ownDid: Uint8Array,
  decrypt: GateRun['decrypt'],
  ownDeviceId: Uint8Array | undefined,
  { page, onCallSignal, mustGiveWay = () => false }: GateOptions = {},
): Promise<GatedBatch> {
  const ownDeviceHex = ownDeviceId?.length ? bytesToHex(ownDeviceId) : undefined;
  const isForMe = (envelope: RelayEnvelope) =>
    !isOwnEcho(envelope, ownDid, ownDeviceId) &&
    !(ownDeviceHex && messageNotForDevice(envelope.bundle, ownDeviceHex)) &&
    !isFalseCopy(envelope);
  const groups = byChain(envelopes.filter(isForMe), ownDeviceHex);
  // A chain is what one device has sent in a row. While a batch has several chains, no other batch
  // may run in between. It could finish one chain, whose edits and reactions would then come before
  // the texts of another chain.
  const mayGiveWay = groups.size === 1;
  // After the store's last page, missing messages won't come any more. So every chain that waits
  // for one goes on now, even if this page has no message of that chain.
  for (const chain of page?.reachedEnd ? chainsWithGap(page.peer) : []) {
    if (!groups.has(chain.key)) groups.set(chain.key, { name: chain, items: [] });
  }
  countSync('keys', groups.size);

  const run: GateRun = {
    ...{ decrypt, ownDeviceHex, page, onCallSignal, backoff },
    mustGiveWay: () => mayGiveWay && mustGiveWay(),
    // Makes short breaks, so that the screen can react. Messages from the store (`page`) share them
    // with other background work. Live ones don't, because they would have to wait for that work.
    breathe: page ? breathe : createBreather(),
    output: [],
    opened: new Set(),
  };
  const chains: Chain[] = [];
  const saves: (() => Promise<void>)[] = [];
  const pendingOnPage = new Set<RelayEnvelope>();
  let isCutShort = false;
  for (const { name, items } of groups.values()) {
    const chain = await openChain(name);
    chains.push(chain);
    saves.push(await runChain(chain, items, run));
    isCutShort = hasMoreInTurn(chain);
    if (isCutShort) break;
    for (const item of page ? items : []) {
      if (!isReceiptType(item.entry.messageType) && isStillWaiting(chain, item))
        pendingOnPage.add(item.entry);
    }
  }
  for (const address of run.opened) backoff.forgetAll(address);

  return {
    messages: sortByOrder(run.output),
    gapPending: chains.some(({ order }) => order.hasGap()),
    ...(pendingOnPage.size > 0 && { pendingOnPage }),
    isCutShort,
    ...settledOnce(chains, saves),
  };
}

/**
 * Notes that a message came over another channel, such as a media server, and was decrypted, so
 * that later messages don't wait for it. Runs within the session lock.
 */
export async function passOpened(envelope: RelayEnvelope, ownDeviceHex: string): Promise<void> {
  const { name, position } = placeOf(envelope, ownDeviceHex);
  const { order } = await openChain(name);
  order.pass(position);
  const progress = order.safeProgress();
  if (progress !== null) await saveChainProgress(name.peer, name.deviceHex, name.tag, progress);
}

/**
 * Whether somebody has changed the message's unencrypted fields. Such a copy must be dropped before
 * its number is noted as received. Otherwise the original would be dropped as a repetition.
 */
function isFalseCopy(envelope: RelayEnvelope): boolean {
  const isFalse = isHeadAltered(envelope, envelope.bundle.bodyNonce);
  const { deviceId, seq, messageType } = envelope;
  const ctx = { dev: bytesToHex(deviceId).slice(0, 8), seq: `${seq}`, type: `${messageType}` };
  if (isFalse) chatDiag('receive', 'warn', '闸门:信头被改过,丢弃', { ctx });
  return isFalse;
}

function byChain(envelopes: readonly RelayEnvelope[], ownDeviceHex: string | undefined) {
  const groups = new Map<GateKey, { name: ChainName; items: Placed[] }>();
  for (const entry of envelopes) {
    const { name, position } = placeOf(entry, ownDeviceHex);
    const group = groups.get(name.key) ?? { name, items: [] };
    groups.set(name.key, group);
    group.items.push({ position, entry });
  }
  return groups;
}

function settledOnce(chains: readonly Chain[], saves: readonly (() => Promise<void>)[]) {
  let isSettled = false;
  const settle = (): boolean => {
    const isFirst = !isSettled;
    isSettled = true;
    return isFirst;
  };

  return {
    async commit(): Promise<void> {
      if (!settle()) return;
      for (const save of saves) await timed('gateIO', save);
    },
    abort(): void {
      if (!settle()) return;
      for (const { peer, deviceHex } of chains) resetInboundGateKey(peer, deviceHex);
    },
  };
}

/** The messages from a person's devices that wait for an earlier one. */
export const heldMessages = (peer: DidHex): RelayEnvelope[] =>
  chainsWithGap(peer).flatMap(({ order }) => order.waiting());

/** Whether a message that the user has sent from another device waits for an earlier one. */
export const hasBufferedSelfSync = (ownDid: Uint8Array): boolean =>
  heldMessages(bytesToHex(ownDid)).some((envelope) => isSelfSyncContent(envelope, ownDid));

/**
 * Forgets in memory which messages of a device were taken in. The stored progress stays, and is
 * loaded when the device's next message arrives.
 */
export function resetInboundGateKey(peer: DidHex, deviceHex: string): void {
  const address = peerDeviceAddress(peer, deviceHex);
  forgetChains(address);
  backoff.forgetAll(address);
}

export function resetInboundGate(): void {
  forgetChains();
  backoff.forgetAll();
}
