import { equals } from 'uint8arrays/equals';
import type { Did } from '@/lib/did';
import type { EpochKey } from './epoch-key';
import {
  chainPosition,
  type GroupKind,
  isSteppedTo,
  type JoinEpochTest,
  stepChain,
} from './group-key-chain';
import { heldGroupKeys } from './group-keyring';
import { keysToTry, mayGiveKey, putDerivedKeys } from './unconfirmed-keys';

export interface Joins {
  kind: GroupKind;
  isOwner: boolean;
  isJoinEpoch: JoinEpochTest;
}

/**
 * Derives the key of an epoch if this device has an older one and only joins lie between the two.
 * Returns false if that isn't possible.
 */
export async function deriveEpochKey(
  did: Did,
  groupId: string,
  epoch: number,
  { kind, isOwner, isJoinEpoch }: Joins,
): Promise<boolean> {
  const positionOf = (each: number) => chainPosition(kind, each);
  const base = (await heldGroupKeys(did, groupId))
    .filter((held) => positionOf(held.epoch) <= positionOf(epoch))
    .at(-1);
  if (!base || !isSteppedTo(positionOf(base.epoch), positionOf(epoch), isJoinEpoch)) return false;
  const chain = stepChain(base.key, positionOf(base.epoch), positionOf(epoch), groupId);
  if (chain.length > 0) await putDerivedKeys(did, groupId, chain, isOwner);
  return true;
}

/**
 * Whether this device takes a key that a member, or another device of the user, has sent. If it can
 * derive the epoch's key, that one is surer: a made-up key would be used for the next texts.
 */
export async function isKeyTaken(
  did: Did,
  groupId: string,
  { epoch, key }: EpochKey,
  giver: string,
  joins: Joins,
): Promise<boolean> {
  await deriveEpochKey(did, groupId, epoch, joins);
  const known = await keysToTry(did, groupId, epoch);
  return known.some((each) => equals(each, key)) || mayGiveKey(did, groupId, epoch, giver);
}
