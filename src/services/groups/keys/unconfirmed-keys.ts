import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import { equals } from 'uint8arrays/equals';
import { type Did, didHex } from '@/lib/did';
import { nothingIfDamaged } from '@/lib/errors';
import { createKeyedQueue } from '@/lib/keyed-queue';
import { parseSecretJson } from '@/lib/secret-json';
import { selectGroupKey } from '@/services/crypto';
import { secretStore } from '@/services/groups/secret-store';
import { kvGet } from '@/state/persist';
import type { EpochKey } from './epoch-key';
import { stepGroupKey } from './group-key-chain';
import {
  type GroupKeyRing,
  heldGroupKeys,
  putGroupKey,
  putGroupKeys,
  readGroupKeyRing,
  replaceGroupKey,
} from './group-keyring';

// A group key is confirmed once the group's owner has given it. Until then it may be false, because
// members give each other keys, and one of them may lie:
//
//     given by members ............ the key for which most of them stand is used. Another device of
//                                   the user counts for more than one member, but for less than two
//     derived from a key .......... as sure as that one, unless nothing but the store's word says
//                                   that somebody joined: then only the owner's key replaces it
//     given by the owner .......... confirmed; replaces any other
//
// A member stands for the key that they have given, and for the one with which they write. Keys that
// aren't used are kept too, because they may decrypt what others have written.

/** Stands for the user's other devices among those who have given a key. */
export const OWN_DEVICE = 'own device';
const OWN_DEVICE_WEIGHT = 1.5;
/** How many people are remembered who stand for a key of one epoch. */
const MOST_WITNESSES = 16;

/**
 * Who stands for which key of an epoch: a key in hex for each person. Empty if the key was derived,
 * so that members can't replace it.
 */
type Witnesses = ReadonlyMap<string, string>;
type UnconfirmedEpochs = ReadonlyMap<number, Witnesses>;

const NO_WITNESSES: Witnesses = new Map();
/** Stands in `Witnesses` for a key that this device doesn't have. */
const UNKNOWN_KEY = '';

const inTurn = createKeyedQueue();

const entryOf = (did: Did, groupId: string): string =>
  `group-keys-unconfirmed.${didHex(did)}.${groupId}`;

/** They are kept in memory because they are needed for each message. */
const known = new Map<string, UnconfirmedEpochs>();

async function read(did: Did, groupId: string): Promise<UnconfirmedEpochs> {
  const entry = entryOf(did, groupId);
  const held = known.get(entry);
  if (held) return held;
  const stored = await secretStore
    .get(entry)
    .then((text) => (text === null ? null : decode(text)))
    .catch(nothingIfDamaged);
  const epochs = stored ?? (await readOldForm(did, groupId));
  known.set(entry, epochs);
  return epochs;
}

/** Earlier versions of the app stored only a list of epochs. */
async function readOldForm(did: Did, groupId: string): Promise<UnconfirmedEpochs> {
  const stored = await kvGet(`group-doubts.${didHex(did)}.${groupId}`).catch(nothingIfDamaged);
  const epochs = Array.isArray(stored) ? stored.filter(Number.isInteger) : [];
  return new Map(epochs.map((epoch) => [epoch, NO_WITNESSES]));
}

/** Notes who stands for the keys of an epoch. Without `witnesses`, its key is confirmed. */
async function note(
  did: Did,
  groupId: string,
  epoch: number,
  witnesses?: Witnesses,
): Promise<void> {
  const epochs = new Map(await read(did, groupId));
  if (epochs.get(epoch) === witnesses) return;
  if (witnesses) epochs.set(epoch, witnesses);
  else epochs.delete(epoch);
  await secretStore.set(entryOf(did, groupId), encode(epochs));
  known.set(entryOf(did, groupId), epochs);
}

const supportOf = (witnesses: Witnesses, key: string): number =>
  Array.from(witnesses)
    .filter(([, each]) => each === key)
    .reduce((sum, [name]) => sum + (name === OWN_DEVICE ? OWN_DEVICE_WEIGHT : 1), 0);

const keysOf = (witnesses: Witnesses): string[] =>
  [...new Set(witnesses.values())].filter((key) => key !== UNKNOWN_KEY);

/** The key for which most people stand. At a tie, the one that is in use stays. */
const strongest = (witnesses: Witnesses, used: string): string =>
  keysOf(witnesses).reduce(
    (best, key) => (supportOf(witnesses, key) > supportOf(witnesses, best) ? key : best),
    used,
  );

/** Notes that somebody stands for a key, and uses the key for which most people stand. */
async function addWitness(
  did: Did,
  groupId: string,
  { epoch, key }: EpochKey,
  name: string,
  former: Witnesses,
  used: Uint8Array,
): Promise<void> {
  const isFull = former.size >= MOST_WITNESSES && !former.has(name) && name !== OWN_DEVICE;
  const isNews = !isFull && former.get(name) !== bytesToHex(key);
  const witnesses = isNews ? new Map(former).set(name, bytesToHex(key)) : former;
  await note(did, groupId, epoch, witnesses);
  // The app may have ended before it used the key for which most people stood then, so this is
  // decided again each time.
  const best = hexToBytes(strongest(witnesses, bytesToHex(used)));
  if (equals(best, used)) return;
  // Members can't take away what the owner has confirmed, even if it follows from the key that they
  // replace.
  const unconfirmed = await read(did, groupId);
  const ring = await readGroupKeyRing(did, groupId);
  const lasting = [...ring.keys()].filter((each) => !unconfirmed.has(each));
  await replaceGroupKey(did, groupId, epoch, best, lasting);
}

export const isKeyUnconfirmed = async (
  did: Did,
  groupId: string,
  epoch: number,
): Promise<boolean> => (await read(did, groupId)).has(epoch);

export const isKeyConfirmed = async (did: Did, groupId: string, epoch: number): Promise<boolean> =>
  (await readGroupKeyRing(did, groupId)).has(epoch) &&
  !(await isKeyUnconfirmed(did, groupId, epoch));

/**
 * Whether a member, or another device of the user, may still give this device the key of the epoch:
 * it has none, or only one that other members have given. Members may do that only once. Otherwise
 * one of them could keep this device busy with ever new keys.
 */
export async function mayGiveKey(
  did: Did,
  groupId: string,
  epoch: number,
  giver: string,
): Promise<boolean> {
  if (!(await readGroupKeyRing(did, groupId)).has(epoch)) return true;
  const witnesses = (await read(did, groupId)).get(epoch) ?? NO_WITNESSES;
  return witnesses.size > 0 && (giver === OWN_DEVICE || !witnesses.get(giver));
}

/** Whether members stand for different keys of the epoch, so that one of them must be false. */
export async function isKeyDisputed(did: Did, groupId: string, epoch: number): Promise<boolean> {
  const witnesses = (await read(did, groupId)).get(epoch) ?? NO_WITNESSES;
  return new Set(witnesses.values()).size > 1;
}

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
  const used = (await readGroupKeyRing(did, groupId)).get(epoch);
  if (!used) return [];
  const witnesses = (await read(did, groupId)).get(epoch) ?? NO_WITNESSES;
  const others = keysOf(witnesses).filter((key) => key !== bytesToHex(used));
  return [used, ...others.map(hexToBytes)];
}

/**
 * Notes that none of the known keys decrypts somebody else's text. So they stand for a key that this
 * device doesn't know, unless they have stood for a known one before.
 */
export const noteUnopened = (
  did: Did,
  groupId: string,
  epoch: number,
  author: string,
): Promise<void> =>
  inTurn(entryOf(did, groupId), async () => {
    const witnesses = (await read(did, groupId)).get(epoch);
    const isNews = witnesses?.size && witnesses.size < MOST_WITNESSES && !witnesses.has(author);
    if (isNews) await note(did, groupId, epoch, new Map(witnesses).set(author, UNKNOWN_KEY));
  });

/** Notes that somebody else's text was decrypted with this key, which speaks for it. */
export async function noteOpened(
  did: Did,
  groupId: string,
  key: EpochKey,
  author: string,
): Promise<void> {
  if (!(await read(did, groupId)).get(key.epoch)?.size) return;
  await inTurn(entryOf(did, groupId), async () => {
    const used = (await readGroupKeyRing(did, groupId)).get(key.epoch);
    const witnesses = (await read(did, groupId)).get(key.epoch);
    if (used && witnesses?.size) await addWitness(did, groupId, key, author, witnesses, used);
  });
}

/**
 * Stores a group key that a member or another device of the user has sent. `giver` is the member's
 * name in the group, or `OWN_DEVICE`. Fails if the device has another key that only the owner may
 * replace.
 */
export const putGivenKey = (
  did: Did,
  groupId: string,
  given: EpochKey,
  giver: string,
): Promise<void> =>
  inTurn(entryOf(did, groupId), async () => {
    const { epoch, key } = given;
    const used = (await readGroupKeyRing(did, groupId)).get(epoch);
    const witnesses = (await read(did, groupId)).get(epoch);
    if (used && witnesses?.size) return addWitness(did, groupId, given, giver, witnesses, used);
    // The note comes first, because a false key would otherwise count as confirmed after a crash.
    if (!used) await note(did, groupId, epoch, new Map([[giver, bytesToHex(key)]]));
    await putGroupKey(did, groupId, epoch, key);
  });

/**
 * Stores keys that were derived from the one before the first of them. `isProven` tells that each
 * new epoch really began because somebody joined: the owner knows that, and so does who has
 * decrypted a message with the last of these keys.
 */
export const putDerivedKeys = (
  did: Did,
  groupId: string,
  keys: readonly EpochKey[],
  isProven: boolean,
): Promise<void> =>
  inTurn(entryOf(did, groupId), async () => {
    const ring = await readGroupKeyRing(did, groupId);
    let witnesses = await witnessesBefore(did, groupId, ring, keys[0]?.epoch ?? 0);
    if (!witnesses && !isProven) witnesses = NO_WITNESSES;
    // The notes come first, because a false key would otherwise count as confirmed after a crash.
    for (const { epoch } of keys) {
      if (witnesses) witnesses = stepped(witnesses, groupId, epoch);
      if (!ring.has(epoch)) await note(did, groupId, epoch, witnesses);
    }
    await putGroupKeys(did, groupId, keys);
  });

export const putOwnersKey = (
  did: Did,
  groupId: string,
  epoch: number,
  key: Uint8Array,
): Promise<void> =>
  inTurn(entryOf(did, groupId), async () => {
    const isUnconfirmed = await isKeyUnconfirmed(did, groupId, epoch);
    await (isUnconfirmed ? replaceGroupKey : putGroupKey)(did, groupId, epoch, key);
    await note(did, groupId, epoch);
  });

/** Forgets the keys that members have given, because the user has left the group. */
export const forgetUnconfirmedKeys = (did: Did, groupId: string): Promise<void> =>
  inTurn(entryOf(did, groupId), async () => {
    await secretStore.remove(entryOf(did, groupId));
    known.delete(entryOf(did, groupId));
  });

/** Who stands for the key from which that of `epoch` is derived. Undefined if it is confirmed. */
async function witnessesBefore(
  did: Did,
  groupId: string,
  ring: GroupKeyRing,
  epoch: number,
): Promise<Witnesses | undefined> {
  // A normal group's first key is stored under epoch 0, although epoch 2 follows on it.
  const base = epoch === 2 && !selectGroupKey(ring, 1) ? 0 : epoch - 1;
  return (await read(did, groupId)).get(base);
}

/** Whoever stands for a key also stands for the one that follows from it. */
const stepped = (witnesses: Witnesses, groupId: string, epoch: number): Witnesses =>
  new Map(
    Array.from(witnesses, ([name, key]) => [
      name,
      key && bytesToHex(stepGroupKey(hexToBytes(key), groupId, epoch)),
    ]),
  );

// The stored form is a JSON object. It maps each epoch to an object, which maps people to keys in
// hex.

const encode = (epochs: UnconfirmedEpochs): string =>
  JSON.stringify(
    Object.fromEntries(
      Array.from(epochs, ([epoch, witnesses]) => [epoch, Object.fromEntries(witnesses)]),
    ),
  );

/** Skips entries that are no keys. Fails if the text is no JSON. */
function decode(text: string): UnconfirmedEpochs {
  const isKey = ([, key]: [string, unknown]) =>
    typeof key === 'string' && /^(?:[0-9a-f]{64})?$/.test(key);
  return new Map(
    Object.entries(Object(parseSecretJson(text))).map(([epoch, witnesses]) => [
      Number(epoch),
      new Map(Object.entries(Object(witnesses)).filter(isKey) as [string, string][]),
    ]),
  );
}
