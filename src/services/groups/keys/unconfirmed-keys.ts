import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import type { EpochKey } from './epoch-key';
import { changeKnownKeys, heldGroupKeys, loadKnownKeys } from './group-keyring';
import { traceKey } from './key-trace';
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
import { type KnownKeys, withKey, withReplacedKey, withVotes } from './known-keys';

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
// A confirmed key has no entry in `votes`, and an assumed key an empty one.

/** The votes for the epoch's key. None if it is confirmed or assumed, or if there is no key. */
const votesIn = ({ keys, votes }: KnownKeys, epoch: number): Votes =>
  (keys.has(epoch) && votes.get(epoch)) || NO_VOTES;

const votesFor = async (did: Did, groupId: string, epoch: number): Promise<Votes> =>
  votesIn(await loadKnownKeys(did, groupId), epoch);

export const isKeyUnconfirmed = async (
  did: Did,
  groupId: string,
  epoch: number,
): Promise<boolean> => (await loadKnownKeys(did, groupId)).votes.has(epoch);

export async function isKeyConfirmed(did: Did, groupId: string, epoch: number): Promise<boolean> {
  const { keys, votes } = await loadKnownKeys(did, groupId);
  return keys.has(epoch) && !votes.has(epoch);
}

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
  const known = await loadKnownKeys(did, groupId);
  if (!known.keys.has(epoch)) return true;
  const votes = votesIn(known, epoch);
  return votes.size > 0 && (giver === OWN_DEVICE || !votes.get(giver));
}

/** Whether members stand for different keys of the epoch, so that one of them must be false. */
export const isKeyDisputed = async (did: Did, groupId: string, epoch: number): Promise<boolean> =>
  isDisputed(await votesFor(did, groupId, epoch));

/**
 * Whether this device has the group's newest key only from members. Everybody believes the group's
 * owner, so an owner gives nobody such a key, and makes a new one for those who wait for it.
 */
export async function isHearsay(did: Did, groupId: string): Promise<boolean> {
  const newest = (await heldGroupKeys(did, groupId)).at(-1);
  return !!newest && isKeyUnconfirmed(did, groupId, newest.epoch);
}

/**
 * The keys that this device may give to others: all but those of which it can't tell the right one.
 * Keys before the newest are given even if only members have named them. A false one would have been
 * found out by the texts for which somebody needs it.
 */
export async function keysToGive(did: Did, groupId: string, isOwner: boolean): Promise<EpochKey[]> {
  if (isOwner && (await isHearsay(did, groupId))) return [];
  const known = await loadKnownKeys(did, groupId);
  const held = await heldGroupKeys(did, groupId);
  return held.filter(({ epoch }) => !isDisputed(votesIn(known, epoch)));
}

/** The keys that may decrypt a message of the epoch. The first one is used for writing. */
export async function keysToTry(did: Did, groupId: string, epoch: number): Promise<Uint8Array[]> {
  const known = await loadKnownKeys(did, groupId);
  const used = known.keys.get(epoch);
  return used ? [used, ...otherCandidates(votesIn(known, epoch), used)] : [];
}

/** Counts a vote for a key that is voted on, and uses the key that has the most votes then. */
function withVoteFor(
  known: KnownKeys,
  groupId: string,
  { epoch, key }: EpochKey,
  voter: string,
): KnownKeys {
  const used = known.keys.get(epoch);
  const former = votesIn(known, epoch);
  if (!used || former.size === 0) return known;
  const votes = withVote(former, voter, key);
  const best = { epoch, key: elected(votes, used) };
  return withReplacedKey(withVotes(known, epoch, votes), groupId, best, 'members');
}

/**
 * Notes that somebody else's text was decrypted with this key, which speaks for it. Never fails: on a
 * full disk, the text is shown all the same.
 */
export async function noteOpened(
  did: Did,
  groupId: string,
  key: EpochKey,
  author: string,
): Promise<void> {
  // Nearly all keys are confirmed, and their messages needn't wait for a turn.
  if ((await votesFor(did, groupId, key.epoch)).size === 0) return;
  await changeKnownKeys(did, groupId, (known) => withVoteFor(known, groupId, key, author)).catch(
    logFailure('[group-key] vote not saved:'),
  );
}

/**
 * Notes that none of the known keys decrypts somebody else's text, which speaks against them. Never
 * fails: the text waits for its key all the same.
 */
export async function noteUnopened(
  did: Did,
  groupId: string,
  epoch: number,
  author: string,
): Promise<void> {
  await changeKnownKeys(did, groupId, (known) => {
    const votes = votesIn(known, epoch);
    return votes.size > 0 ? withVotes(known, epoch, withUnknownVote(votes, author)) : known;
  }).catch(logFailure('[group-key] vote not saved:'));
}

/**
 * Saves a group key that a member or another device of the user has sent. `giver` is the member's
 * name in the group, or `OWN_DEVICE`. Fails if this device has another key that only the owner may
 * replace.
 */
export async function putGivenKey(
  did: Did,
  groupId: string,
  given: EpochKey,
  giver: string,
): Promise<void> {
  await changeKnownKeys(did, groupId, (known) =>
    votesIn(known, given.epoch).size > 0
      ? withVoteFor(known, groupId, given, giver)
      : withKey(known, groupId, given, withVote(NO_VOTES, giver, given.key)),
  );
  const by = giver === OWN_DEVICE ? giver : 'member';
  traceKey('given', groupId, { epoch: given.epoch, by });
}

/**
 * Saves keys that were derived from the one before the first of them. `isProven` tells that each new
 * epoch really began because somebody joined: the owner knows that, and so does who has decrypted a
 * message with the last of these keys.
 */
export async function putDerivedKeys(
  did: Did,
  groupId: string,
  keys: readonly EpochKey[],
  isProven: boolean,
): Promise<void> {
  await changeKnownKeys(did, groupId, (known) => {
    const first = keys[0]?.epoch ?? 0;
    // A normal group's first key is stored under epoch 0, although epoch 2 follows on it.
    const base = first === 2 && !known.keys.has(1) ? 0 : first - 1;
    let votes = known.votes.get(base) ?? (isProven ? undefined : NO_VOTES);
    return keys.reduce((former, key) => {
      votes &&= votesForNext(votes, groupId, key.epoch);
      return withKey(former, groupId, key, votes);
    }, known);
  });
}

/** Saves a key that the group's owner has sent, and with that confirms it. */
export async function putOwnersKey(
  did: Did,
  groupId: string,
  epoch: number,
  key: Uint8Array,
): Promise<void> {
  await changeKnownKeys(did, groupId, (known) => {
    const given = { epoch, key };
    const isUnconfirmed = known.votes.has(epoch);
    const next = isUnconfirmed ? withReplacedKey(known, groupId, given, 'owner') : known;
    return withVotes(withKey(next, groupId, given), epoch);
  });
  traceKey('given', groupId, { epoch, by: 'owner' });
}
