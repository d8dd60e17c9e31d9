import { concatBytes, hexToBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { primitives } from '@/platform/primitives';
import { u64BE } from '@/services/store/bytes';
import type { EpochKey } from './epoch-key';

// The keys of a group form a chain: each key lets its holder compute all later ones, but no earlier
// one. A new random key starts a new chain.

/**
 * The most keys derived in a row. More are never needed: each join adds one, and a group has at
 * most 500 members.
 */
const MOST_STEPS = 1000;
/**
 * To decrypt a message, its key is derived only from keys that are at most this many epochs older.
 */
const MAX_STEP_SPAN = 64;
const CANDIDATES = 4;

const STEP_TAG = utf8ToBytes('quenda:group-key-step:v1');
const ANNOUNCEMENT_TAG = utf8ToBytes('quenda:group-announcement:v1');

/** The members of a "privacy" group know each other only by pseudonyms. */
export type GroupKind = 'normal' | 'privacy';

export const stepGroupKey = (previous: Uint8Array, groupId: string, epoch: number): Uint8Array =>
  derive(previous, groupId, STEP_TAG, epoch);

/**
 * The key that decrypts the group's announcement. Members who joined after the announcement get it
 * from others, without the group key from which it is derived.
 */
export const announcementKey = (key: Uint8Array, groupId: string, keyEpoch: number): Uint8Array =>
  derive(key, groupId, ANNOUNCEMENT_TAG, keyEpoch);

function derive(key: Uint8Array, groupId: string, tag: Uint8Array, epoch: number): Uint8Array {
  const info = concatBytes(tag, u64BE(epoch));
  return primitives.hkdfSha256(key, { salt: hexToBytes(groupId), info, length: 32 });
}

/** Derives the keys after the one at position `from`, up to and including the one at `to`. */
export function stepChain(key: Uint8Array, from: number, to: number, groupId: string): EpochKey[] {
  const chain: EpochKey[] = [];
  let current = key;
  for (let epoch = from + 1; epoch <= to; epoch += 1) {
    current = stepGroupKey(current, groupId, epoch);
    chain.push({ epoch, key: current });
  }
  return chain;
}

/**
 * The position of an epoch's key among the group's keys. It equals the epoch, except that a normal
 * group's first key is stored under epoch 0 and has position 1.
 */
export const chainPosition = (kind: GroupKind, epoch: number): number =>
  kind === 'normal' && epoch === 0 ? 1 : epoch;

/**
 * Whether to wait for the key of a message or to skip the message. Nobody sends keys from before
 * the reader joined. `firstReadable` is the reader's first epoch, if it is known.
 */
export function heldMessageDisposition(
  keyEpoch: number,
  kind: GroupKind,
  firstReadable: number | null | undefined,
): 'wait' | 'skip' {
  const isOlder = firstReadable != null && chainPosition(kind, keyEpoch) < firstReadable;
  return isOlder ? 'skip' : 'wait';
}

/**
 * Whether members derive the key at `to` from the one at `from`. They do that if only joins lie
 * between the two. After a removal the next key is random, so that the removed member can't derive
 * it.
 */
export function isSteppedTo(from: number, to: number, isJoinEpoch: JoinEpochTest): boolean {
  if (to - from > MOST_STEPS) return false;
  for (let position = from + 1; position <= to; position += 1) {
    if (!isJoinEpoch(position)) return false;
  }
  return true;
}

export type JoinEpochTest = (position: number) => boolean;

interface Adoption {
  /** The epoch of the key to derive, which a received message was encrypted with. */
  target: number;
  kind: GroupKind;
  groupId: string;
  isJoinEpoch: JoinEpochTest;
  /**
   * Whether a derived key decrypts the received message that needs it, which proves that it is the
   * right one.
   */
  proof(key: Uint8Array): boolean;
}

/**
 * Whether this device lacks a message's key, but has an older one from which it could be derived.
 * It may also have newer keys: if somebody joins and another member is removed, the key that
 * follows the removal can arrive first.
 */
export const isInReach = (held: readonly EpochKey[], target: number, kind: GroupKind): boolean =>
  basesOf(held, target, kind).length > 0;

/**
 * The keys on this device from which the key at position `target` could be derived, newest first.
 * Empty if the device has that key.
 */
function basesOf(held: readonly EpochKey[], target: number, kind: GroupKind) {
  const keys = held.map(({ epoch, key }) => ({ position: chainPosition(kind, epoch), key }));
  if (keys.some(({ position }) => position === target)) return [];
  return keys
    .filter(({ position }) => position < target && target - position <= MAX_STEP_SPAN)
    .sort((a, b) => b.position - a.position)
    .slice(0, CANDIDATES);
}

/**
 * Derives a message's key from older ones. Returns all keys on the way, or null if none decrypts
 * the message.
 */
export function adoptByProof(
  held: readonly EpochKey[],
  { target, kind, groupId, isJoinEpoch, proof }: Adoption,
): EpochKey[] | null {
  for (const { position, key } of basesOf(held, target, kind)) {
    if (!isSteppedTo(position, target, isJoinEpoch)) return null;
    const chain = stepChain(key, position, target, groupId);
    const last = chain.at(-1);
    if (last && proof(last.key)) return chain;
  }
  return null;
}
