import { type Did, didHex } from '@/lib/did';
import { CodedError, logFailure } from '@/lib/errors';
import { newGroupKey } from '@/services/crypto/social-crypto';
import { kvGet, kvRemove, kvSet } from '@/state/persist';
import { currentGroupKey, putGroupKey } from './group-keyring';

// A removal has two halves: the store strikes a member out, and the owner hands a new key to all others.
// An owner who is interrupted in between finds this note, or the removed member would read on:
//
//     noted ──> key drawn ──> handed out, and forgotten
//
// Until the key is drawn, this device seals nothing for the group.

/** Far more than people have joined and been removed while this device was away. */
const MOST_EPOCHS_AHEAD = 10_000;

const UNDRAWN = 'undrawn';
/** Also what earlier versions noted, whatever was left to do. */
const DRAWN = true;

const keyOf = (did: Did, groupId: string): string => `group-rotation.${didHex(did)}.${groupId}`;

const read = (did: Did, groupId: string): Promise<unknown> =>
  kvGet(keyOf(did, groupId)).catch(() => null);

/** Before the store is asked. Never fails: without the note, it only takes longer to be noticed. */
export const noteOwedRotation = (did: Did, groupId: string): Promise<void> =>
  kvSet(keyOf(did, groupId), UNDRAWN).catch(logFailure('[group-key] 待换钥标记保存失败:'));

export const isRotationOwed = async (did: Did, groupId: string): Promise<boolean> =>
  [UNDRAWN, DRAWN].includes((await read(did, groupId)) as typeof UNDRAWN);

const isUndrawn = async (did: Did, groupId: string): Promise<boolean> =>
  (await read(did, groupId)) === UNDRAWN;

/** The newest key, unless somebody who was removed may have it, too. */
export const sealingGroupKey = async (
  did: Did,
  groupId: string,
): ReturnType<typeof currentGroupKey> =>
  (await isUndrawn(did, groupId)) ? null : currentGroupKey(did, groupId);

const newestEpoch = async (did: Did, groupId: string): Promise<number> =>
  (await currentGroupKey(did, groupId))?.keyEpoch ?? 0;

/**
 * Has the store begin epochs, each from the one before, until one is newer than all keys of this device.
 * A store that lied may have named a later one for an earlier removal, and all would go on with its key.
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
 * For the epoch that the store has begun. Under an older one nobody would use the key, so a store that
 * names one has begun none, whatever it says. After one far ahead, no removal would ever count again. Of
 * two removals at once, the later one may have drawn it.
 */
export async function drawOwedKey(did: Did, groupId: string, epoch: number): Promise<void> {
  const newest = await newestEpoch(did, groupId);
  const isNext = epoch > newest && epoch <= newest + MOST_EPOCHS_AHEAD;
  if (isNext) await putGroupKey(did, groupId, epoch, newGroupKey());
  else if (await isUndrawn(did, groupId)) {
    throw new CodedError('ERR_GROUP_KEY_OWED', '[group-key] the store has begun no new epoch');
  }
  await kvSet(keyOf(did, groupId), DRAWN).catch(logFailure('[group-key] 待换钥标记保存失败:'));
}

export const settleOwedRotation = (did: Did, groupId: string): Promise<void> =>
  kvRemove(keyOf(did, groupId)).catch(logFailure('[group-key] 待换钥标记清除失败:'));
