import { bodyOf, type Did } from '@/lib/did';
import { nothingIfDamaged } from '@/lib/errors';
import { createQueue } from '@/lib/queue';
import { kvGet, kvSet } from '@/state/persist';

interface UnaskedGroupsPorts {
  kvGet(key: string): Promise<unknown>;
  kvSet(key: string, value: unknown): Promise<void>;
}

/**
 * The groups that others have put an identity in. Whoever joins a group by themselves lets its members
 * call; a group that somebody else made must not be a way round "only contacts may call".
 */
export function createUnaskedGroups({ kvGet, kvSet }: UnaskedGroupsPorts) {
  const inTurn = createQueue();

  async function read(did: Did): Promise<string[]> {
    const saved = await kvGet(keyOf(did)).catch(nothingIfDamaged);
    return Array.isArray(saved) ? saved : [];
  }

  return {
    noteUnaskedGroup: (did: Did, groupId: string): Promise<void> =>
      inTurn(async () => {
        const groups = await read(did);
        if (!groups.includes(groupId)) await kvSet(keyOf(did), [...groups, groupId]);
      }),

    isUnaskedGroup: (did: Did, groupId: string): Promise<boolean> =>
      inTurn(async () => (await read(did)).includes(groupId)),
  };
}

const keyOf = (did: Did): string => `groups.unasked.v1.${bodyOf(did)}`;

export const { noteUnaskedGroup, isUnaskedGroup } = createUnaskedGroups({
  // Looked up when called: `persist` belongs to a load cycle.
  kvGet: (key) => kvGet(key),
  kvSet: (key, value) => kvSet(key, value),
});
