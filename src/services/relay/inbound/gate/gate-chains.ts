import { bytesToHex } from '@noble/hashes/utils.js';
import { timed } from '@/diagnostics/sync-timing';
import type { DidHex } from '@/lib/did';
import {
  loadChainProgress,
  loadPeerSeq,
  migrationCutoff,
  openedUpTo,
} from '@/services/e2ee/ratchet-store';
import {
  type PeerDeviceAddress,
  type RelayEnvelope,
  senderAddress,
} from '@/services/relay/inbound/relay-envelope';
import { drHeaderForDevice } from '@/services/relay/wire-bundle';
import { createOrderGate, type OrderGate } from './order-gate';

/**
 * Names a chain of messages: the sending device, "|" and the chain's tag. The tag is the beginning
 * of the chain's ratchet key, or `NO_CHAIN`.
 */
export type GateKey = string;

export interface ChainName {
  key: GateKey;
  address: PeerDeviceAddress;
  peer: DidHex;
  deviceHex: string;
  tag: string;
}

/**
 * A chain of messages from another device, and which of them were received. The device numbers what
 * it sends, and begins a new chain after it has received an answer.
 */
export interface Chain extends ChainName {
  order: OrderGate<RelayEnvelope>;
  /**
   * Messages up to this sequence number were taken in by an older version of the app, which didn't
   * tell a device's chains apart.
   */
  cutoff: number | undefined;
  /**
   * Messages encrypted up to this time may be repeats: this device may have decrypted them before
   * it loaded the chain into memory, and `order` doesn't know all of those. Sequence numbers don't
   * tell, because a text that couldn't be sent at first keeps its old number.
   */
  takenUpTo: number;
  /** The positions of messages that were decrypted before their turn. */
  bypassed: Set<number>;
  /**
   * A digest of each message that couldn't be decrypted, by its position in the chain. If a
   * different message arrives for the same position, this device tries to decrypt that one too.
   */
  unopened: Map<number, string>;
  /** The position of the missing message, and how many pulls in a row haven't brought it. */
  gap: { head: number; rounds: number } | undefined;
}

/**
 * The tag of each sending device's chain for messages without a header for this device. Such a
 * message contains no key for this device, or a damaged one. Its sequence number is its position in
 * the chain.
 */
export const NO_CHAIN = 'seq';

const TAG_LENGTH = 24;

/**
 * How many chains of messages are kept in memory. Anybody can begin new ones. A chain that was
 * dropped continues from its stored progress.
 */
const MAX_CHAINS = 2000;

/** The chains of messages that are in memory. The one that was used last is at the end. */
const chains = new Map<GateKey, Chain>();

export function placeOf(
  envelope: RelayEnvelope,
  ownDeviceHex: string | undefined,
): { name: ChainName; position: number } {
  const header = ownDeviceHex ? drHeaderForDevice(envelope.bundle, ownDeviceHex) : null;
  const address = senderAddress(envelope);
  const tag = header?.dhPub.slice(0, TAG_LENGTH) ?? NO_CHAIN;
  const [peer, deviceHex] = [bytesToHex(envelope.sender), bytesToHex(envelope.deviceId)];
  return {
    name: { key: `${address}|${tag}`, address, peer, deviceHex, tag },
    position: header?.n ?? envelope.seq,
  };
}

/** Returns a chain of messages. If it isn't in memory, it continues from its stored progress. */
export async function openChain(name: ChainName): Promise<Chain> {
  const chain = chains.get(name.key) ?? (await timed('gateIO', () => restore(name)));
  chains.delete(name.key);
  chains.set(name.key, chain);
  const [oldest] = chains.keys();
  if (chains.size > MAX_CHAINS && oldest) chains.delete(oldest);
  return chain;
}

async function restore(name: ChainName): Promise<Chain> {
  const order = createOrderGate<RelayEnvelope>();
  const { next, cutoff, takenUpTo = -1 } = await storedProgress(name);
  if (next !== undefined) order.prime(next);
  return {
    ...name,
    order,
    cutoff,
    takenUpTo,
    bypassed: new Set(),
    unopened: new Map(),
    gap: undefined,
  };
}

async function storedProgress({
  peer,
  deviceHex,
  tag,
}: ChainName): Promise<{ next?: number; cutoff?: number; takenUpTo?: number }> {
  if (tag === NO_CHAIN) {
    const seq = await loadPeerSeq(peer, deviceHex);
    return seq === undefined ? {} : { next: seq + 1 };
  }
  const progress = await loadChainProgress(peer, deviceHex);
  const [next, takenUpTo] = [progress[tag], openedUpTo(progress, tag)];
  if (next !== undefined) return { next, takenUpTo };
  const cutoff = await migrationCutoff(peer, deviceHex);
  return cutoff === undefined ? { next: 0, takenUpTo } : { cutoff, takenUpTo };
}

/** The chains of messages from a person's devices that have to wait for a missing message. */
export const chainsWithGap = (peer: DidHex): Chain[] =>
  Array.from(chains.values()).filter((chain) => chain.peer === peer && chain.order.hasGap());

export function forgetChains(address?: PeerDeviceAddress): void {
  for (const chain of chains.values()) {
    if (!address || chain.address === address) chains.delete(chain.key);
  }
}
