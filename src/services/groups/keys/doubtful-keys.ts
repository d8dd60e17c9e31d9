import { type Did, didHex } from '@/lib/did';
import { logFailure, nothingIfDamaged } from '@/lib/errors';
import { createKeyedQueue } from '@/lib/keyed-queue';
import { kvGet, kvRemove, kvSet } from '@/state/persist';
import { getGroupKey, putGroupKey, replaceGroupKey } from './group-keyring';

// Members may give each other keys, and one of them could give a false one before the owner gives the
// true one. So it is noted which keys only a member has vouched for:
//
//     from a member ... in doubt; what it doesn't open waits for the owner's word
//     from the owner .. certain; takes the place of one in doubt

const inTurn = createKeyedQueue();

const keyOf = (did: Did, groupId: string): string => `group-doubts.${didHex(did)}.${groupId}`;

/** Each message of a private group asks. */
const known = new Map<string, readonly number[]>();

async function read(key: string): Promise<readonly number[]> {
  const held = known.get(key);
  if (held) return held;
  const stored = await kvGet(key).catch(nothingIfDamaged);
  const epochs = Array.isArray(stored) ? stored : [];
  known.set(key, epochs);
  return epochs;
}

/** Never fails. */
const setDoubt = (did: Did, groupId: string, epoch: number, isInDoubt: boolean): Promise<void> =>
  inTurn(keyOf(did, groupId), async () => {
    const former = await read(keyOf(did, groupId));
    if (former.includes(epoch) === isInDoubt) return;
    const epochs = isInDoubt ? [...former, epoch] : former.filter((other) => other !== epoch);
    known.set(keyOf(did, groupId), epochs);
    await (epochs.length > 0 ? kvSet(keyOf(did, groupId), epochs) : kvRemove(keyOf(did, groupId)));
  }).catch(logFailure('[group-key] 待群主确认的代次保存失败:'));

export const isKeyInDoubt = (did: Did, groupId: string, epoch: number): Promise<boolean> =>
  inTurn(keyOf(did, groupId), async () => (await read(keyOf(did, groupId))).includes(epoch));

/** Whether the key is held, and nobody but its owner could have made it up. */
export const isKeyCertain = async (did: Did, groupId: string, epoch: number): Promise<boolean> =>
  !!(await getGroupKey(did, groupId, epoch)) && !(await isKeyInDoubt(did, groupId, epoch));

export async function putMembersKey(
  did: Did,
  groupId: string,
  epoch: number,
  key: Uint8Array,
): Promise<void> {
  await putGroupKey(did, groupId, epoch, key);
  await setDoubt(did, groupId, epoch, true);
}

export async function putOwnersKey(
  did: Did,
  groupId: string,
  epoch: number,
  key: Uint8Array,
): Promise<void> {
  const isInDoubt = await isKeyInDoubt(did, groupId, epoch);
  await (isInDoubt ? replaceGroupKey : putGroupKey)(did, groupId, epoch, key);
  await setDoubt(did, groupId, epoch, false);
}
