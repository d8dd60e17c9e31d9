import { concatBytes, hexToBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { primitives } from '@/platform/primitives';
import { u64BE } from '@/services/store/bytes';
import type { EpochKey } from './epoch-key';

// Who holds the key of one position in a group's chain can compute those of all later positions,
// and none of an earlier one. A fresh random key starts a new stretch.

/** Twice as many people as a group holds. Each step takes time, and its key is stored. */
const MOST_STEPS = 1000;
/** The most steps from a held key that a message is worth. */
const MAX_STEP_SPAN = 64;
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
 * Whether everybody who holds the key of one position steps to the other by themselves. Members do so
 * when somebody joins. All other keys are drawn anew, or those who left could read on.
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
  /** The epoch of the message. */
  target: number;
  kind: GroupKind;
  groupId: string;
  isJoinEpoch: JoinEpochTest;
  /** Whether a key opens the message. */
  proof(key: Uint8Array): boolean;
}

/**
 * Whether there is a held key to step from. A newer one doesn't matter: somebody may have joined and
 * written, and the next key been drawn anew, before this device heard of either.
 */
export const isInReach = (held: readonly EpochKey[], target: number, kind: GroupKind): boolean =>
  basesOf(held, target, kind).length > 0;

/** The newest before the epoch, newest first. None when its own key is held. */
function basesOf(held: readonly EpochKey[], target: number, kind: GroupKind) {
  const keys = held.map(({ epoch, key }) => ({ position: chainPosition(kind, epoch), key }));
  if (keys.some(({ position }) => position === target)) return [];
  return keys
    .filter(({ position }) => position < target && target - position <= MAX_STEP_SPAN)
    .sort((a, b) => b.position - a.position)
    .slice(0, CANDIDATES);
}

/**
 * Derives the key of a message from the newest ones held before it. The answer holds all keys on the
 * way there, or is null when the key can't come from them.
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
