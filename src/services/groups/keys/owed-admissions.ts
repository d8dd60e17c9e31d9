import { bodyOf, type Did, type DidHex, didHex } from '@/lib/did';
import { logFailure, nothingIfDamaged } from '@/lib/errors';
import { createKeyedQueue } from '@/lib/keyed-queue';
import { kvGet, kvRemove, kvSet } from '@/state/persist';

// New members learn that they are in a group when its key arrives. This file notes who still needs
// the key, so that the owner's device can send it even after an interruption.

const inTurn = createKeyedQueue();

const keyOf = (did: Did, groupId: string): string => `group-admissions.${didHex(did)}.${groupId}`;

async function read(key: string): Promise<DidHex[]> {
  const stored = await kvGet(key).catch(nothingIfDamaged);
  return Array.isArray(stored) ? stored : [];
}

/**
 * Notes that members still need the group's newest key. For new members, call this before the store
 * admits them, so that an interruption can't lose the note. Never fails.
 */
export const noteOwedAdmissions = (
  did: Did,
  groupId: string,
  members: readonly Did[],
): Promise<void> =>
  inTurn(keyOf(did, groupId), async () => {
    const owed = await read(keyOf(did, groupId));
    await kvSet(keyOf(did, groupId), [...new Set([...owed, ...members.map(bodyOf)])]);
  }).catch(logFailure('[group-key] 待发钥名单保存失败:'));

export const owedAdmissions = (did: Did, groupId: string): Promise<DidHex[]> =>
  inTurn(keyOf(did, groupId), () => read(keyOf(did, groupId)));

export const settleOwedAdmission = (
  did: Did,
  groupId: string,
  member: Did | DidHex,
): Promise<void> =>
  inTurn(keyOf(did, groupId), async () => {
    const body = bodyOf(member);
    const owed = await read(keyOf(did, groupId));
    if (!owed.includes(body)) return;
    const left = owed.filter((other) => other !== body);
    await (left.length > 0 ? kvSet(keyOf(did, groupId), left) : kvRemove(keyOf(did, groupId)));
  }).catch(logFailure('[group-key] 待发钥名单更新失败:'));

/** Forgets who needs a key, because the user has left the group. */
export const forgetOwedAdmissions = (did: Did, groupId: string): Promise<void> =>
  inTurn(keyOf(did, groupId), () => kvRemove(keyOf(did, groupId)));
