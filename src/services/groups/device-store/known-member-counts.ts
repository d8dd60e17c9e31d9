import { bodyOf, type Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { receivedInteger } from '@/lib/received-values';
import { kvGet, kvSet } from '@/state/persist';

// Stores how many members each private group had last. The app shows that number after a start,
// because this device doesn't store who the members of private groups are.

const keyOf = (did: Did, groupId: string): string =>
  `group.private_count.v1.${bodyOf(did)}.${groupId}`;

/** The groups' last known numbers of members. Groups without a stored number are left out. */
export async function readMemberCounts(
  did: Did,
  groupIds: readonly string[],
): Promise<Map<string, number>> {
  const counts = new Map<string, number>();
  const read = async (groupId: string): Promise<void> => {
    const stored = await kvGet(keyOf(did, groupId)).catch(
      logFailure('[groups] Member count not read:'),
    );
    const count = receivedInteger(stored, { least: 1 });
    if (count) counts.set(groupId, count);
  };
  await Promise.all(groupIds.map(read));
  return counts;
}

export const noteMemberCount = (did: Did, groupId: string, count: number): Promise<void> =>
  kvSet(keyOf(did, groupId), count).catch(logFailure('[groups] Member count not stored:'));
