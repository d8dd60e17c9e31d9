import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import { stepGroupKey } from './group-key-chain';

// As long as a group's owner hasn't confirmed the key of an epoch, the members vote: each for the
// key that they have given to this device or, if they have written since, for the one that decrypts
// their text.

/** Votes for the user's other devices, which together count as one voter. */
export const OWN_DEVICE = 'own device';
/** The user's other devices outvote one member, but not two. */
const OWN_DEVICE_WEIGHT = 1.5;
/** Later voters than these don't count. */
const MOST_VOTERS = 16;
/** A vote for a key that this device doesn't have. */
const UNKNOWN_KEY = '';

/** The key for which each person votes, in hex. */
export type Votes = ReadonlyMap<string, string>;

export const NO_VOTES: Votes = new Map();

/** The votes for the key of each epoch. An epoch whose key is confirmed has none. */
export type VotesByEpoch = ReadonlyMap<number, Votes>;

export function withVote(votes: Votes, voter: string, key: Uint8Array): Votes {
  const isTooLate = votes.size >= MOST_VOTERS && !votes.has(voter) && voter !== OWN_DEVICE;
  const isKnown = votes.get(voter) === bytesToHex(key);
  return isTooLate || isKnown ? votes : new Map(votes).set(voter, bytesToHex(key));
}

/**
 * Adds a vote for a key that this device doesn't have, unless the person has voted for a known one.
 */
export const withUnknownVote = (votes: Votes, voter: string): Votes =>
  votes.size >= MOST_VOTERS || votes.has(voter) ? votes : new Map(votes).set(voter, UNKNOWN_KEY);

/** The keys that somebody votes for and that this device has, in hex. */
const candidates = (votes: Votes): string[] =>
  [...new Set(votes.values())].filter((key) => key !== UNKNOWN_KEY);

const weightOf = (key: string, votes: Votes): number =>
  Array.from(votes)
    .filter(([, choice]) => choice === key)
    .reduce((sum, [voter]) => sum + (voter === OWN_DEVICE ? OWN_DEVICE_WEIGHT : 1), 0);

/** The key with the most votes. At a tie, the one that is in use stays. */
export const elected = (votes: Votes, used: Uint8Array): Uint8Array =>
  hexToBytes(
    candidates(votes).reduce(
      (best, key) => (weightOf(key, votes) > weightOf(best, votes) ? key : best),
      bytesToHex(used),
    ),
  );

export const otherCandidates = (votes: Votes, used: Uint8Array): Uint8Array[] =>
  candidates(votes)
    .filter((key) => key !== bytesToHex(used))
    .map(hexToBytes);

/** Whether people vote for different keys, so that one of these must be false. */
export const isDisputed = (votes: Votes): boolean => new Set(votes.values()).size > 1;

/** Whoever votes for a key also votes for the one that is derived from it. */
export const votesForNext = (votes: Votes, groupId: string, epoch: number): Votes =>
  new Map(
    Array.from(votes, ([voter, key]) => [
      voter,
      key && bytesToHex(stepGroupKey(hexToBytes(key), groupId, epoch)),
    ]),
  );

// The stored form is an object. It maps each epoch to another object, which maps people to keys.

export const encodeVotes = (all: VotesByEpoch): object =>
  Object.fromEntries(Array.from(all, ([epoch, votes]) => [epoch, Object.fromEntries(votes)]));

/** Skips votes that name no key. */
export function decodeVotes(stored: unknown): VotesByEpoch {
  const isKey = ([, key]: [string, unknown]) =>
    typeof key === 'string' && /^(?:[0-9a-f]{64})?$/.test(key);
  return new Map(
    Object.entries(Object(stored)).map(([epoch, votes]) => [
      Number(epoch),
      new Map(Object.entries(Object(votes)).filter(isKey) as [string, string][]),
    ]),
  );
}
