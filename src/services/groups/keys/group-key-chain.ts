import { concatBytes, hexToBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { primitives } from '@/platform/primitives';
import { u64BE } from '@/services/store/bytes';
import type { EpochKey } from './epoch-key';

// Who holds the key of one position in a group's chain can compute those of all later positions,
// and none of an earlier one. A fresh random key starts a new stretch.

/** The most steps from a held key that a message is worth. */
export const MAX_STEP_SPAN = 64;
const CANDIDATES = 4;

const STEP_TAG = utf8ToBytes('quenda:group-key-step:v1');
const ANNOUNCEMENT_TAG = utf8ToBytes('quenda:group-announcement:v1');

/** The members of a "privacy" group know each other only by pseudonyms. */
export type GroupKind = 'normal' | 'privacy';

export const stepGroupKey = (previous: Uint8Array, groupId: string, epoch: number): Uint8Array =>
  derive(previous, groupId, STEP_TAG, epoch);

/** Opens the group's announcement, and can be handed to newcomers without the group key itself. */
export const announcementKey = (key: Uint8Array, groupId: string, keyEpoch: number): Uint8Array =>
  derive(key, groupId, ANNOUNCEMENT_TAG, keyEpoch);

function derive(key: Uint8Array, groupId: string, tag: Uint8Array, epoch: number): Uint8Array {
  const info = concatBytes(tag, u64BE(epoch));
  return primitives.hkdfSha256(key, { salt: hexToBytes(groupId), info, length: 32 });
}

/** The keys of all positions after `from`, up to and including `to`. */
export function stepChain(key: Uint8Array, from: number, to: number, groupId: string): EpochKey[] {
  const chain: EpochKey[] = [];
  let current = key;
  for (let epoch = from + 1; epoch <= to; epoch += 1) {
    current = stepGroupKey(current, groupId, epoch);
    chain.push({ epoch, key: current });
  }
  return chain;
}

/** A normal group's creator stores the first key under epoch 0, all else counts from 1. */
export const chainPosition = (kind: GroupKind, epoch: number): number =>
  kind === 'normal' && epoch === 0 ? 1 : epoch;

/**
 * Whether the key of a message may still come. It won't for what was written before the reader
 * joined, which `firstReadable` tells if it is known.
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
 * Derives the key of an epoch from the newest held ones. The proof tells whether a candidate is the
 * right one; then the answer holds all keys on the way there.
 */
export function adoptByProof(
  held: readonly EpochKey[],
  target: number,
  kind: GroupKind,
  groupId: string,
  proof: (key: Uint8Array) => boolean,
): EpochKey[] | null {
  const newest = held
    .map(({ epoch, key }) => ({ position: chainPosition(kind, epoch), key }))
    .sort((a, b) => b.position - a.position)
    .slice(0, CANDIDATES);
  if (newest[0] && newest[0].position >= target) return null;

  for (const { position, key } of newest) {
    if (target - position > MAX_STEP_SPAN) return null;
    const chain = stepChain(key, position, target, groupId);
    const last = chain.at(-1);
    if (last && proof(last.key)) return chain;
  }
  return null;
}
