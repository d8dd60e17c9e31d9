import { bodyOf, type Did } from '@/lib/did';
import { nothingIfDamaged } from '@/lib/errors';
import { createQueue } from '@/lib/queue';
import { kvGet, kvSet } from '@/state/persist';

// Remembers the groups to which others have added an identity without asking. Calls in such a group
// ring only if the user also allows calls from its owner. Otherwise a stranger could avoid the
// setting "only contacts may call" by creating a group.

const inTurn = createQueue();

const keyOf = (did: Did): string => `groups.unasked.v1.${bodyOf(did)}`;

async function read(did: Did): Promise<string[]> {
  const saved = await kvGet(keyOf(did)).catch(nothingIfDamaged);
  return Array.isArray(saved) ? saved : [];
}

export const noteUnaskedGroup = (did: Did, groupId: string): Promise<void> =>
  inTurn(async () => {
    const groups = await read(did);
    if (!groups.includes(groupId)) await kvSet(keyOf(did), [...groups, groupId]);
  });

export const isUnaskedGroup = (did: Did, groupId: string): Promise<boolean> =>
  inTurn(async () => (await read(did)).includes(groupId));
