import { GROUP_KEY_STEP } from '@/core/build-config';
import type { Did } from '@/lib/did';
import { deriveEpochKey, type Joins } from '@/services/groups/keys/derive-epoch-key';
import { chainPosition } from '@/services/groups/keys/group-key-chain';
import { currentGroupKey } from '@/services/groups/keys/group-keyring';
import { sealingGroupKey } from '@/services/groups/keys/owed-rotation';

/**
 * The key for the next message to the group. It must be the newest, because a member who has just
 * joined couldn't read the message with an older one. `newest` is the epoch in which the newest
 * member has joined.
 */
export async function newestGroupKey(
  did: Did,
  groupId: string,
  { newest, ...joins }: Joins & { newest: number },
): ReturnType<typeof currentGroupKey> {
  const current = await sealingGroupKey(did, groupId);
  const position = current ? chainPosition(joins.kind, current.keyEpoch) : newest;
  if (!GROUP_KEY_STEP || newest <= position) return current;
  const isDerived = await deriveEpochKey(did, groupId, newest, joins);
  return isDerived ? currentGroupKey(did, groupId) : current;
}
