import { type Did, didHex } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { kvGet, kvRemove, kvSet } from '@/state/persist';

// A removal has two halves: the store strikes a member out, and the owner hands a new key to all others.
// An owner who is interrupted in between finds this note, or the removed member would read on.

const keyOf = (did: Did, groupId: string): string => `group-rotation.${didHex(did)}.${groupId}`;

/** Before the store is asked. Never fails: without the note, it only takes longer to be noticed. */
export const noteOwedRotation = (did: Did, groupId: string): Promise<void> =>
  kvSet(keyOf(did, groupId), true).catch(logFailure('[group-key] 待换钥标记保存失败:'));

export const isRotationOwed = async (did: Did, groupId: string): Promise<boolean> =>
  (await kvGet(keyOf(did, groupId)).catch(() => null)) === true;

export const settleOwedRotation = (did: Did, groupId: string): Promise<void> =>
  kvRemove(keyOf(did, groupId)).catch(logFailure('[group-key] 待换钥标记清除失败:'));
