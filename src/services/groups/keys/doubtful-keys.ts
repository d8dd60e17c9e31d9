import { type Did, didHex } from '@/lib/did';
import { logFailure, nothingIfDamaged } from '@/lib/errors';
import { createKeyedQueue } from '@/lib/keyed-queue';
import { kvGet, kvRemove, kvSet } from '@/state/persist';
import type { EpochKey } from './epoch-key';
import { getGroupKey, putGroupKey, putGroupKeys, replaceGroupKey } from './group-keyring';

// Remembers which group keys may be false. Members may send each other keys, so a member could send
// a false one before the owner sends the right one. A derived key may be false too: keys may only
// be derived after somebody has joined, and members have only the store's word for that.
//
//     sent by a member ... in doubt; messages that it doesn't decrypt wait for the owner's key
//     by an own device ... in doubt, too, but replaces another key in doubt
//     derived ............ in doubt, too, unless it was derived for a message and decrypts it
//     sent by the owner .. certain; replaces a key in doubt
//
// On the owner's device all keys are certain, because nobody else could correct them.

const inTurn = createKeyedQueue();

const keyOf = (did: Did, groupId: string): string => `group-doubts.${didHex(did)}.${groupId}`;

/**
 * The epochs whose keys may be false. They are kept in memory because they are needed for each
 * message of a private group.
 */
const known = new Map<string, readonly number[]>();

async function read(key: string): Promise<readonly number[]> {
  const stored = known.has(key) ? null : await kvGet(key).catch(nothingIfDamaged);
  const epochs = known.get(key) ?? (Array.isArray(stored) ? stored : []);
  known.set(key, epochs);
  return epochs;
}

/**
 * Notes whether the key of an epoch may be false. Fails if the earlier notes can't be read. If the
 * new one can't be stored, it is only kept in memory.
 */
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

export const isKeyCertain = async (did: Did, groupId: string, epoch: number): Promise<boolean> =>
  !!(await getGroupKey(did, groupId, epoch)) && !(await isKeyInDoubt(did, groupId, epoch));

/**
 * Stores a group key that a member has sent. Unless this device already had it, it is marked as
 * possibly false, until the owner sends the right one.
 */
export const putMembersKey = (
  did: Did,
  groupId: string,
  epoch: number,
  key: Uint8Array,
): Promise<void> =>
  inTurn(keyOf(did, groupId), async () => {
    const isHeld = !!(await getGroupKey(did, groupId, epoch));
    // The mark comes first, because a false key would otherwise count as certain after a crash.
    if (!isHeld) await setDoubt(keyOf(did, groupId), epoch, true);
    await putGroupKey(did, groupId, epoch, key);
  });

/**
 * Stores a group key that another device of the user has sent. Unlike a member's, it replaces a key
 * that may be false. It may still be false itself.
 */
export const putOwnDevicesKey = (
  did: Did,
  groupId: string,
  epoch: number,
  key: Uint8Array,
): Promise<void> =>
  inTurn(keyOf(did, groupId), async () => {
    const isHeld = !!(await getGroupKey(did, groupId, epoch));
    if (!isHeld) await setDoubt(keyOf(did, groupId), epoch, true);
    const isInDoubt = await isKeyInDoubt(did, groupId, epoch);
    await (isInDoubt ? replaceGroupKey : putGroupKey)(did, groupId, epoch, key);
  });

/**
 * Stores keys that were derived from earlier ones. They are only right if each new epoch began
 * because somebody joined, which only the owner knows for certain.
 */
export const putSteppedKeys = (
  did: Did,
  groupId: string,
  keys: readonly EpochKey[],
  isOwner: boolean,
): Promise<void> =>
  inTurn(keyOf(did, groupId), async () => {
    // Unless the user owns the group, new keys are marked as doubtful before they are stored.
    // Otherwise a false key would count as certain after a crash.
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
