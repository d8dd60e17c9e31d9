import { type Did, didHex } from '@/lib/did';
import { nothingIfDamaged } from '@/lib/errors';
import { parseSecretJson } from '@/lib/secret-json';
import { secretStore } from '@/services/groups/secret-store';
import { kvGet } from '@/state/persist';
import { NO_VOTES, type Votes } from './key-votes';

/** The votes for the key of each epoch. An epoch whose key is confirmed has no entry. */
type VotesByEpoch = ReadonlyMap<number, Votes>;

const entryOf = (did: Did, groupId: string): string =>
  `group-keys-unconfirmed.${didHex(did)}.${groupId}`;

/** The votes are kept in memory because they are needed for each message. */
const known = new Map<string, VotesByEpoch>();

export async function readVotes(did: Did, groupId: string): Promise<VotesByEpoch> {
  const entry = entryOf(did, groupId);
  const held = known.get(entry);
  if (held) return held;
  const stored = await secretStore
    .get(entry)
    .then((text) => (text === null ? null : decode(text)))
    .catch(nothingIfDamaged);
  const votes = stored ?? (await readOldForm(did, groupId));
  known.set(entry, votes);
  return votes;
}

/** Earlier versions of the app stored only a list of epochs. */
async function readOldForm(did: Did, groupId: string): Promise<VotesByEpoch> {
  const stored = await kvGet(`group-doubts.${didHex(did)}.${groupId}`).catch(nothingIfDamaged);
  const epochs = Array.isArray(stored) ? stored.filter(Number.isInteger) : [];
  return new Map(epochs.map((epoch) => [epoch, NO_VOTES]));
}

/** Without `votes`, the key of the epoch is confirmed. */
export async function saveVotes(
  did: Did,
  groupId: string,
  epoch: number,
  votes?: Votes,
): Promise<void> {
  const all = new Map(await readVotes(did, groupId));
  if (all.get(epoch) === votes) return;
  if (votes) all.set(epoch, votes);
  else all.delete(epoch);
  await secretStore.set(entryOf(did, groupId), encode(all));
  known.set(entryOf(did, groupId), all);
}

export async function removeVotes(did: Did, groupId: string): Promise<void> {
  await secretStore.remove(entryOf(did, groupId));
  known.delete(entryOf(did, groupId));
}

// The stored form is a JSON object. It maps each epoch to an object, which maps people to keys in
// hex.

const encode = (all: VotesByEpoch): string =>
  JSON.stringify(
    Object.fromEntries(Array.from(all, ([epoch, votes]) => [epoch, Object.fromEntries(votes)])),
  );

/** Skips entries that are no keys. Fails if the text is no JSON. */
function decode(text: string): VotesByEpoch {
  const isKey = ([, key]: [string, unknown]) =>
    typeof key === 'string' && /^(?:[0-9a-f]{64})?$/.test(key);
  return new Map(
    Object.entries(Object(parseSecretJson(text))).map(([epoch, votes]) => [
      Number(epoch),
      new Map(Object.entries(Object(votes)).filter(isKey) as [string, string][]),
    ]),
  );
}
