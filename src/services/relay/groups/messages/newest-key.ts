import { GROUP_KEY_STEP } from '@/core/build-config';
import type { Did } from '@/lib/did';
import {
  chainPosition,
  type GroupKind,
  isSteppedTo,
  type JoinEpochTest,
  stepChain,
} from '@/services/groups/keys/group-key-chain';
import { currentGroupKey } from '@/services/groups/keys/group-keyring';
import { sealingGroupKey } from '@/services/groups/keys/owed-rotation';
import { putDerivedKeys } from '@/services/groups/keys/unconfirmed-keys';

interface Joins {
  kind: GroupKind;
  isOwner: boolean;
  /** The epoch in which the newest member has joined. */
  newest: number;
  isJoinEpoch: JoinEpochTest;
}

/**
 * The key for the next message to the group. It must be the newest, because a member who has just
 * joined couldn't read the message with an older one.
 */
export async function newestGroupKey(
  did: Did,
  groupId: string,
  { kind, isOwner, newest, isJoinEpoch }: Joins,
): ReturnType<typeof currentGroupKey> {
  const current = await sealingGroupKey(did, groupId);
  const position = current ? chainPosition(kind, current.keyEpoch) : newest;
  if (!GROUP_KEY_STEP || !current || newest <= position) return current;
  if (!isSteppedTo(position, newest, isJoinEpoch)) return current;
  const chain = stepChain(current.key, position, newest, groupId);
  await putDerivedKeys(did, groupId, chain, isOwner);
  return currentGroupKey(did, groupId);
}
