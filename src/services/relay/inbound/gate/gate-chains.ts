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

/** Names a sending chain: its device, "|" and the chain's tag. */
export type GateKey = string;

export interface ChainName {
  key: GateKey;
  address: PeerDeviceAddress;
  peer: DidHex;
  deviceHex: string;
  tag: string;
}

/** A sending chain from another device to this one, and how far its messages were taken. */
export interface Chain extends ChainName {
  order: OrderGate<RelayEnvelope>;
  /**
   * Messages up to this sequence number were taken by an older version of the app, which didn't
   * count by chains.
   */
  cutoff: number | undefined;
  /**
   * Messages sealed up to this time may have been taken before, even if `order` doesn't know them.
   * A sequence number can't mark this place, because a text that is sent again keeps its number.
   */
  takenUpTo: number;
  /** Positions whose messages were handed out before their turn. */
  bypassed: Set<number>;
  /**
   * Positions that were used up by a message that couldn't be opened, with the digest of that
   * message.
   */
  unopened: Map<number, string>;
  /** The position that is missing, and how many pulls in a row haven't brought it. */
  gap: { head: number; rounds: number } | undefined;
}

/** The chain for messages that don't name one. Their sequence number is their position. */
export const NO_CHAIN = 'seq';

const TAG_LENGTH = 24;

/**
 * A limit, because anybody can begin new chains. A chain that was dropped continues from its stored
 * progress.
 */
const MAX_CHAINS = 2000;

/** All chains of this process, with the last used one at the end. */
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

/** Returns the chain, which continues from its stored progress if it isn't in memory. */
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

/** The chains from an identity's devices in which messages wait for a missing one. */
export const chainsWithGap = (peer: DidHex): Chain[] =>
  Array.from(chains.values()).filter((chain) => chain.peer === peer && chain.order.hasGap());

export function forgetChains(address?: PeerDeviceAddress): void {
  for (const chain of chains.values()) {
    if (!address || chain.address === address) chains.delete(chain.key);
  }
}
