import { type Did, didHex } from '@/lib/did';
import { CodedError, logFailure, nothingIfDamaged } from '@/lib/errors';
import { newGroupKey } from '@/services/crypto/social-crypto';
import { kvGet, kvRemove, kvSet } from '@/state/persist';
import { currentGroupKey, putGroupKey } from './group-keyring';
import { traceKey } from './key-trace';

// To remove a member, the owner has the store delete the membership, and then sends a new key to
// the others. If the owner is interrupted between the two, the removed member could still read new
// messages. So the owner's device first stores a note, which makes it finish the work later:
//
//     noted ──> new key created ──> key sent to the others, note deleted
//
// Until the new key is created, this device encrypts no messages for the group.

/**
 * How far apart the store's epoch and that of this device's newest key may be. This is far more
 * than the number of members who could join and be removed while the device was away.
 */
const MOST_EPOCHS_AHEAD = 10_000;

const UNDRAWN = 'undrawn';
/**
 * The new key exists, but not all members have it yet. Earlier versions of the app also stored this
 * value before the key existed.
 */
const DRAWN = true;

const keyOf = (did: Did, groupId: string): string => `group-rotation.${didHex(did)}.${groupId}`;

const read = (did: Did, groupId: string): Promise<unknown> =>
  kvGet(keyOf(did, groupId)).catch(nothingIfDamaged);

/**
 * Notes that the group needs a new key. To remove a member, call this before asking the server to
 * remove them, or an interruption could lose the note. Never fails.
 */
export const noteOwedRotation = (did: Did, groupId: string): Promise<void> =>
  kvSet(keyOf(did, groupId), UNDRAWN).catch(logFailure('[group-key] 待换钥标记保存失败:'));

export const isRotationOwed = async (did: Did, groupId: string): Promise<boolean> =>
  [UNDRAWN, DRAWN].includes((await read(did, groupId)) as typeof UNDRAWN);

const isUndrawn = async (did: Did, groupId: string): Promise<boolean> =>
  (await read(did, groupId)) === UNDRAWN;

/**
 * This device's newest key. Null if it has none, or while a removed member may still have that key.
 */
export const sealingGroupKey = async (
  did: Did,
  groupId: string,
): ReturnType<typeof currentGroupKey> =>
  (await isUndrawn(did, groupId)) ? null : currentGroupKey(did, groupId);

const newestEpoch = async (did: Did, groupId: string): Promise<number> =>
  (await currentGroupKey(did, groupId))?.keyEpoch ?? 0;

/**
 * Makes the store begin new epochs until one is newer than all keys of this device. One of these
 * may have a much higher epoch, which a dishonest store once named, and members always use the key
 * with the highest epoch. Gives up if more than `MOST_EPOCHS_AHEAD` epochs are missing.
 */
export async function beginOwedEpoch(
  did: Did,
  groupId: string,
  epoch: number,
  beginAfter: (epoch: number) => Promise<number>,
): Promise<number> {
  const newest = await newestEpoch(did, groupId);
  let last = epoch;
  let begun = await beginAfter(last);
  while (begun > last && begun <= newest && newest - begun <= MOST_EPOCHS_AHEAD) {
    last = begun;
    begun = await beginAfter(last);
  }
  return begun;
}

/**
 * Creates a group's new key, for example after a member was removed. The store has begun `epoch`
 * for it, which must be newer than all keys of this device, or nobody would use the new key. It
 * must not be far ahead either: a dishonest store could name the highest possible epoch, and no
 * later key could follow. If another removal has already created the key, that one is kept.
 */
export async function drawOwedKey(did: Did, groupId: string, epoch: number): Promise<void> {
  const newest = await newestEpoch(did, groupId);
  const isNext = epoch > newest && epoch <= newest + MOST_EPOCHS_AHEAD;
  if (isNext) {
    await putGroupKey(did, groupId, epoch, newGroupKey());
    traceKey('made', groupId, { epoch });
  } else if (await isUndrawn(did, groupId)) {
    throw new CodedError('ERR_GROUP_KEY_OWED', '[group-key] the store has begun no new epoch');
  }
  await kvSet(keyOf(did, groupId), DRAWN).catch(logFailure('[group-key] 待换钥标记保存失败:'));
}

export const settleOwedRotation = (did: Did, groupId: string): Promise<void> =>
  kvRemove(keyOf(did, groupId)).catch(logFailure('[group-key] 待换钥标记清除失败:'));
