import { type Did, didHex } from '@/lib/did';
import { logFailure, nothingIfDamaged } from '@/lib/errors';
import { createKeyedQueue } from '@/lib/keyed-queue';
import { kvGet, kvRemove, kvSet } from '@/state/persist';
import type { EpochKey } from './epoch-key';
import { getGroupKey, putGroupKey, putGroupKeys, replaceGroupKey } from './group-keyring';

// Members may give each other keys, and one of them could give a false one before the owner gives the
// true one. And a key follows from the one before when somebody joins, which only the store says. So it is
// noted which keys the owner hasn't vouched for:
//
//     from a member ... in doubt; what it doesn't open waits for the owner's word
//     stepped to ...... the same
//     from the owner .. certain; takes the place of one in doubt

const inTurn = createKeyedQueue();

const keyOf = (did: Did, groupId: string): string => `group-doubts.${didHex(did)}.${groupId}`;

/** Each message of a private group asks. */
const known = new Map<string, readonly number[]>();

async function read(key: string): Promise<readonly number[]> {
  const stored = known.has(key) ? null : await kvGet(key).catch(nothingIfDamaged);
  const epochs = known.get(key) ?? (Array.isArray(stored) ? stored : []);
  known.set(key, epochs);
  return epochs;
}

/** Never fails. */
async function setDoubt(entry: string, epoch: number, isInDoubt: boolean): Promise<void> {
  const former = await read(entry);
  if (former.includes(epoch) === isInDoubt) return;
  const epochs = isInDoubt ? [...former, epoch] : former.filter((other) => other !== epoch);
  known.set(entry, epochs);
  await (epochs.length > 0 ? kvSet(entry, epochs) : kvRemove(entry)).catch(
    logFailure('[group-key] 待群主确认的代次保存失败:'),
  );
}

export const isKeyInDoubt = async (did: Did, groupId: string, epoch: number): Promise<boolean> =>
  (await read(keyOf(did, groupId))).includes(epoch);

/** Whether the key is held, and nobody but its owner could have made it up. */
export const isKeyCertain = async (did: Did, groupId: string, epoch: number): Promise<boolean> =>
  !!(await getGroupKey(did, groupId, epoch)) && !(await isKeyInDoubt(did, groupId, epoch));

/** A key that is held already gets into no doubt by a member who gives it again. */
export const putMembersKey = (
  did: Did,
  groupId: string,
  epoch: number,
  key: Uint8Array,
): Promise<void> =>
  inTurn(keyOf(did, groupId), async () => {
    const isHeld = !!(await getGroupKey(did, groupId, epoch));
    await putGroupKey(did, groupId, epoch, key);
    if (!isHeld) await setDoubt(keyOf(did, groupId), epoch, true);
  });

/** An owner's own are right, whatever the store says. */
export const putSteppedKeys = (
  did: Did,
  groupId: string,
  keys: readonly EpochKey[],
  isOwner: boolean,
): Promise<void> =>
  inTurn(keyOf(did, groupId), async () => {
    // Noted first, or a false one would stay after a sudden end.
    for (const { epoch } of isOwner ? [] : keys) {
      const isHeld = !!(await getGroupKey(did, groupId, epoch));
      if (!isHeld) await setDoubt(keyOf(did, groupId), epoch, true);
    }
    await putGroupKeys(did, groupId, keys);
  });

export const putOwnersKey = (
  did: Did,
  groupId: string,
  epoch: number,
  key: Uint8Array,
): Promise<void> =>
  inTurn(keyOf(did, groupId), async () => {
    const isInDoubt = await isKeyInDoubt(did, groupId, epoch);
    await (isInDoubt ? replaceGroupKey : putGroupKey)(did, groupId, epoch, key);
    await setDoubt(keyOf(did, groupId), epoch, false);
  });
