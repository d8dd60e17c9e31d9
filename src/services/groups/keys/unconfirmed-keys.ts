import { equals } from 'uint8arrays/equals';
import { type Did, didHex } from '@/lib/did';
import { createKeyedQueue } from '@/lib/keyed-queue';
import { selectGroupKey } from '@/services/crypto';
import type { EpochKey } from './epoch-key';
import {
  heldGroupKeys,
  putGroupKey,
  putGroupKeys,
  readGroupKeyRing,
  replaceGroupKey,
} from './group-keyring';
import {
  elected,
  isDisputed,
  NO_VOTES,
  OWN_DEVICE,
  otherCandidates,
  type Votes,
  votesForNext,
  withUnknownVote,
  withVote,
} from './key-votes';
import { readVotes, removeVotes, saveVotes } from './stored-votes';

// Members give each other the group's keys, and one of them may lie. So this device notes how sure
// the key of each epoch is:
//
//     confirmed ..... the group's owner has given it
//     voted on ...... members have given it. The key with the most votes is used, and the others are
//                     kept, because they may decrypt what somebody has written
//     assumed ....... derived from a confirmed key, but only the store says that somebody joined.
//                     Members can't replace it
//
// The owner's key replaces any other. What is derived from a key that is voted on is voted on, too.
//
// `readVotes` tells these apart: it has no entry for a confirmed key, and an empty one for an assumed
// key.

const inTurn = createKeyedQueue();

const turnOf = (did: Did, groupId: string): string => `${didHex(did)}.${groupId}`;

/** The votes for the epoch's key. None if it is confirmed or assumed, or if there is no key. */
const votesFor = async (did: Did, groupId: string, epoch: number): Promise<Votes> =>
  (await readVotes(did, groupId)).get(epoch) ?? NO_VOTES;

const heldKey = async (did: Did, groupId: string, epoch: number): Promise<Uint8Array | undefined> =>
  (await readGroupKeyRing(did, groupId)).get(epoch);

export const isKeyUnconfirmed = async (
  did: Did,
  groupId: string,
  epoch: number,
): Promise<boolean> => (await readVotes(did, groupId)).has(epoch);

export const isKeyConfirmed = async (did: Did, groupId: string, epoch: number): Promise<boolean> =>
  !!(await heldKey(did, groupId, epoch)) && !(await isKeyUnconfirmed(did, groupId, epoch));

/**
 * Whether a member, or another device of the user, may still give this device the key of the epoch:
 * it has none, or one that is voted on. Members may do that only once. Otherwise one of them could
 * keep this device busy with ever new keys.
 */
export async function mayGiveKey(
  did: Did,
  groupId: string,
  epoch: number,
  giver: string,
): Promise<boolean> {
  if (!(await heldKey(did, groupId, epoch))) return true;
  const votes = await votesFor(did, groupId, epoch);
  return votes.size > 0 && (giver === OWN_DEVICE || !votes.get(giver));
}

/** Whether members stand for different keys of the epoch, so that one of them must be false. */
export const isKeyDisputed = async (did: Did, groupId: string, epoch: number): Promise<boolean> =>
  isDisputed(await votesFor(did, groupId, epoch));

/** The keys that this device may give to others: all but those of which it can't tell the right one. */
export async function undisputedKeys(did: Did, groupId: string): Promise<EpochKey[]> {
  const keys: EpochKey[] = [];
  for (const key of await heldGroupKeys(did, groupId)) {
    if (!(await isKeyDisputed(did, groupId, key.epoch))) keys.push(key);
  }
  return keys;
}

/** The keys that may decrypt a message of the epoch. The first one is used for writing. */
export async function keysToTry(did: Did, groupId: string, epoch: number): Promise<Uint8Array[]> {
  const used = await heldKey(did, groupId, epoch);
  return used ? [used, ...otherCandidates(await votesFor(did, groupId, epoch), used)] : [];
}

/**
 * Counts a vote, and uses the key that has the most votes then. Returns false if this device has no
 * key of the epoch, or one that isn't voted on.
 */
async function vote(
  did: Did,
  groupId: string,
  { epoch, key }: EpochKey,
  voter: string,
): Promise<boolean> {
  const used = await heldKey(did, groupId, epoch);
  const former = await votesFor(did, groupId, epoch);
  if (!used || former.size === 0) return false;
  const votes = withVote(former, voter, key);
  await saveVotes(did, groupId, epoch, votes);
  // This is decided even if the vote isn't new: the app may have ended after saving it.
  const best = elected(votes, used);
  if (!equals(best, used)) {
    await replaceGroupKey(did, groupId, epoch, best, await confirmedEpochs(did, groupId));
  }
  return true;
}

/** Members can't take these keys away, even if they follow from one that the members replace. */
async function confirmedEpochs(did: Did, groupId: string): Promise<number[]> {
  const unconfirmed = await readVotes(did, groupId);
  const ring = await readGroupKeyRing(did, groupId);
  return [...ring.keys()].filter((epoch) => !unconfirmed.has(epoch));
}

/** Notes that somebody else's text was decrypted with this key, which speaks for it. */
export async function noteOpened(
  did: Did,
  groupId: string,
  key: EpochKey,
  author: string,
): Promise<void> {
  // Nearly all keys are confirmed, and their messages needn't wait for a turn.
  if ((await votesFor(did, groupId, key.epoch)).size === 0) return;
  await inTurn(turnOf(did, groupId), () => vote(did, groupId, key, author));
}

/** Notes that none of the known keys decrypts somebody else's text, which speaks against them. */
export const noteUnopened = (
  did: Did,
  groupId: string,
  epoch: number,
  author: string,
): Promise<void> =>
  inTurn(turnOf(did, groupId), async () => {
    const votes = await votesFor(did, groupId, epoch);
    if (votes.size > 0) await saveVotes(did, groupId, epoch, withUnknownVote(votes, author));
  });

// The following functions save how sure a key is before they save the key. If the app ended in
// between, a false key would otherwise count as confirmed.

/**
 * Saves a group key that a member or another device of the user has sent. `giver` is the member's
 * name in the group, or `OWN_DEVICE`. Fails if this device has another key that only the owner may
 * replace.
 */
export const putGivenKey = (
  did: Did,
  groupId: string,
  given: EpochKey,
  giver: string,
): Promise<void> =>
  inTurn(turnOf(did, groupId), async () => {
    if (await vote(did, groupId, given, giver)) return;
    const { epoch, key } = given;
    if (!(await heldKey(did, groupId, epoch))) {
      await saveVotes(did, groupId, epoch, withVote(NO_VOTES, giver, key));
    }
    await putGroupKey(did, groupId, epoch, key);
  });

/**
 * Saves keys that were derived from the one before the first of them. `isProven` tells that each new
 * epoch really began because somebody joined: the owner knows that, and so does who has decrypted a
 * message with the last of these keys.
 */
export const putDerivedKeys = (
  did: Did,
  groupId: string,
  keys: readonly EpochKey[],
  isProven: boolean,
): Promise<void> =>
  inTurn(turnOf(did, groupId), async () => {
    const ring = await readGroupKeyRing(did, groupId);
    const first = keys[0]?.epoch ?? 0;
    // A normal group's first key is stored under epoch 0, although epoch 2 follows on it.
    const base = first === 2 && !selectGroupKey(ring, 1) ? 0 : first - 1;
    let votes = (await readVotes(did, groupId)).get(base) ?? (isProven ? undefined : NO_VOTES);
    for (const { epoch } of keys) {
      votes &&= votesForNext(votes, groupId, epoch);
      if (!ring.has(epoch)) await saveVotes(did, groupId, epoch, votes);
    }
    await putGroupKeys(did, groupId, keys);
  });

/** Saves a key that the group's owner has sent, and with that confirms it. */
export const putOwnersKey = (
  did: Did,
  groupId: string,
  epoch: number,
  key: Uint8Array,
): Promise<void> =>
  inTurn(turnOf(did, groupId), async () => {
    const isUnconfirmed = await isKeyUnconfirmed(did, groupId, epoch);
    await (isUnconfirmed ? replaceGroupKey : putGroupKey)(did, groupId, epoch, key);
    await saveVotes(did, groupId, epoch);
  });

/** Forgets what members have given, because the user has left the group. */
export const forgetUnconfirmedKeys = (did: Did, groupId: string): Promise<void> =>
  inTurn(turnOf(did, groupId), () => removeVotes(did, groupId));
