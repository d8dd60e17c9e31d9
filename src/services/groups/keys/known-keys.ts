import { equals } from 'uint8arrays/equals';
import { CodedError } from '@/lib/errors';
import { addGroupKey, type GroupKeyRing, pruneGroupKeys, selectGroupKey } from '@/services/crypto';
import type { EpochKey } from './epoch-key';
import { chainPosition, stepGroupKey } from './group-key-chain';
import type { Votes, VotesByEpoch } from './key-votes';

/**
 * The keys of a group that this device has, and how sure they are. Nobody changes such a value: the
 * functions return a new one, or the same if nothing is different.
 */
export interface KnownKeys {
  readonly keys: GroupKeyRing;
  readonly votes: VotesByEpoch;
}

/** Two different keys for one epoch. The first one stays, because messages may depend on it. */
export class GroupKeyConflictError extends CodedError {
  override name = 'GroupKeyConflictError';

  constructor(groupId: string, epoch: number) {
    super(
      'ERR_GROUP_KEY_CONFLICT',
      `[group-keyring] ${groupId.slice(0, 8)} epoch ${epoch} already holds a different key`,
    );
  }
}

/**
 * Adds a key. Without `votes`, it counts as confirmed. Fails if this device has another key of the
 * epoch.
 */
export function withKey(
  known: KnownKeys,
  groupId: string,
  { epoch, key }: EpochKey,
  votes?: Votes,
): KnownKeys {
  const held = selectGroupKey(known.keys, epoch);
  if (held && !equals(held, key)) throw new GroupKeyConflictError(groupId, epoch);
  if (held) return known;
  return withVotes({ ...known, keys: addGroupKey(known.keys, epoch, key) }, epoch, votes);
}

/** Changes how sure the epoch's key is. Without `votes`, it is confirmed. */
export function withVotes(known: KnownKeys, epoch: number, votes?: Votes): KnownKeys {
  if (known.votes.get(epoch) === votes) return known;
  const others = Array.from(known.votes).filter(([other]) => other !== epoch);
  return { ...known, votes: new Map(votes ? [...others, [epoch, votes]] : others) };
}

/**
 * Replaces a key that turned out to be false, and removes the later keys that were derived from it.
 * If only members say that it is false, confirmed keys stay.
 */
export function withReplacedKey(
  known: KnownKeys,
  groupId: string,
  { epoch, key }: EpochKey,
  by: 'owner' | 'members',
): KnownKeys {
  const former = selectGroupKey(known.keys, epoch);
  if (!former || equals(former, key)) return known;
  const derived = new Set<number>();
  let last: Uint8Array | undefined = former;
  for (let next = chainPosition('normal', epoch) + 1; last; next += 1) {
    const held = selectGroupKey(known.keys, next);
    last = held && equals(held, stepGroupKey(last, groupId, next)) ? held : undefined;
    if (last && (by === 'owner' || known.votes.has(next))) derived.add(next);
  }
  const isLeft = (other: number) => !derived.has(other);
  const keys = pruneGroupKeys(known.keys, Array.from(known.keys.keys()).filter(isLeft));
  return {
    keys: addGroupKey(keys, epoch, key),
    votes: new Map(Array.from(known.votes).filter(([other]) => isLeft(other))),
  };
}
