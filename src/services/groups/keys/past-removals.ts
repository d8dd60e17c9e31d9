import { bodyOf, type Did, didHex } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import type { GroupMember, PrivacyGroupMember } from '@/services/groups/requests/group-types';
import { highestEpoch } from '@/services/groups/requests/known-epochs';
import { kvGet, kvRemove, kvSet } from '@/state/persist';
import { chainPosition } from './group-key-chain';
import { sealingGroupKey } from './owed-rotation';

// Notes which members were removed from a group before this device got its newest key, so they
// never had that key. If the group has a newer one that doesn't arrive, this device may go on
// using its own, unless somebody was removed since. Without this note, every earlier removal would
// forbid that.

type Stay = Pick<GroupMember, 'joinedEpoch' | 'status'> &
  (Pick<GroupMember, 'memberRef'> | Pick<PrivacyGroupMember, 'signPub'>);

const keyOf = (did: Did, groupId: string): string => `group-removals.${didHex(did)}.${groupId}`;

/**
 * Names a membership rather than a person, because the same person can join and be removed twice.
 */
const nameOf = (stay: Stay): string =>
  `${'signPub' in stay ? stay.signPub : bodyOf(stay.memberRef)}:${stay.joinedEpoch}`;

async function read(did: Did, groupId: string): Promise<string[]> {
  const stored = await kvGet(keyOf(did, groupId)).catch(() => null);
  return Array.isArray(stored) ? stored : [];
}

/**
 * Stores which members were removed before this device got its newest key. Call it as soon as the
 * store has answered with the group's epoch. `members` is the list from before the store was asked,
 * including removed members: a newer list could also contain members who were removed later. Never
 * fails.
 */
export async function notePastRemovals(
  did: Did,
  groupId: string,
  members: readonly Stay[],
): Promise<void> {
  const note = async () => {
    const held = await sealingGroupKey(did, groupId);
    // Every group has at least its owner, so an empty list means that the members aren't loaded
    // yet.
    if (!held || members.length === 0) return;
    if (chainPosition('normal', held.keyEpoch) < highestEpoch(groupId)) return;
    const removed = members.filter(({ status }) => status === 'removed').map(nameOf);
    const known = await read(did, groupId);
    // Replaces the old list, because a store may once have reported active members as removed.
    // Their real removal would otherwise go unnoticed.
    if (removed.join() !== known.join()) await kvSet(keyOf(did, groupId), removed);
  };
  await note().catch(logFailure('[group-key] removals not noted:'));
}

export async function withoutPastRemovals<Member extends Stay>(
  did: Did,
  groupId: string,
  members: readonly Member[],
): Promise<Member[]> {
  const known = await read(did, groupId);
  return members.filter((member) => !known.includes(nameOf(member)));
}

/** Forgets who was removed, because the user has left the group. */
export const forgetPastRemovals = (did: Did, groupId: string): Promise<void> =>
  kvRemove(keyOf(did, groupId));
