import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import { type Did, didHex } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { createKeyedQueue } from '@/lib/keyed-queue';
import { createListeners } from '@/lib/listeners';
import { parseSecretJson } from '@/lib/secret-json';
import { emptyKeyRing, type GroupKeyRing, pruneGroupKeys, selectGroupKey } from '@/services/crypto';
import type { SecretStore } from '@/services/groups/secret-store';
import type { EpochKey } from './epoch-key';
import { decodeVotes, encodeVotes, type VotesByEpoch } from './key-votes';
import { type KnownKeys, withKey } from './known-keys';

export type { GroupKeyRing } from '@/services/crypto';

const NOTHING: KnownKeys = { keys: emptyKeyRing(), votes: new Map() };

interface FormerVotes {
  /** The votes that an earlier version of the app stored beside the keys. */
  read(did: Did, groupId: string): Promise<VotesByEpoch>;
  remove(did: Did, groupId: string): Promise<void>;
}

/**
 * Stores the keys of each group that an identity belongs to, and the members' votes for them. They
 * share one entry, so that an interruption can't leave a false key without its votes.
 */
export function createGroupKeyring(store: SecretStore, formerVotes: FormerVotes) {
  const inTurn = createKeyedQueue();

  /** Cached keys. Each message needs one, and a phone's secure store takes milliseconds to read. */
  const cache = new Map<string, Promise<KnownKeys>>();
  const replacements = createListeners<[groupId: string]>('[group-keyring] new key not noticed:');

  async function read(did: Did, groupId: string): Promise<KnownKeys> {
    const text = await store.get(keyOf(did, groupId));
    if (text === null) return NOTHING;
    const { keys, votes } = decode(text);
    return { keys, votes: votes ?? (await formerVotes.read(did, groupId)) };
  }

  /** What this device knows of a group's keys. Fails if that can't be read. */
  async function readKnownKeys(did: Did, groupId: string): Promise<KnownKeys> {
    const key = keyOf(did, groupId);
    const known = cache.get(key);
    if (known) return known;
    const reading = read(did, groupId);
    cache.set(key, reading);
    reading.catch(() => cache.delete(key));
    return reading;
  }

  /** The same, but nothing is known if it can't be read. */
  const loadKnownKeys = async (did: Did, groupId: string): Promise<KnownKeys> =>
    (await readKnownKeys(did, groupId).catch(logFailure('[group-keyring] load 失败:'))) ?? NOTHING;

  /**
   * Changes the stored keys of a group in one write. Fails if they can't be read, because they would
   * be overwritten.
   */
  const changeKnownKeys = (
    did: Did,
    groupId: string,
    next: (known: KnownKeys) => KnownKeys,
  ): Promise<KnownKeys> =>
    inTurn(keyOf(did, groupId), async () => {
      const key = keyOf(did, groupId);
      const known = await readKnownKeys(did, groupId);
      const changed = next(known);
      if (changed === known) return known;
      cache.delete(key);
      await store.set(key, encode(changed));
      cache.set(key, Promise.resolve(changed));
      if (isAnyReplaced(known, changed)) replacements.tell(groupId);
      return changed;
    });

  /**
   * Loads the keys of a group that this device has. The result is empty if the stored keys can't be
   * read.
   */
  const loadGroupKeyRing = async (did: Did, groupId: string): Promise<GroupKeyRing> =>
    (await loadKnownKeys(did, groupId)).keys;

  /** Stores all of the keys, or none if one of them contradicts a stored key. */
  const putGroupKeys = async (
    did: Did,
    groupId: string,
    keys: readonly EpochKey[],
  ): Promise<GroupKeyRing> => {
    const put = (known: KnownKeys) =>
      keys.reduce((former, key) => withKey(former, groupId, key), known);
    return (await changeKnownKeys(did, groupId, put)).keys;
  };

  /** The keys of a group that this device has, ordered by epoch, the oldest first. */
  async function heldGroupKeys(did: Did, groupId: string): Promise<EpochKey[]> {
    const ring = await loadGroupKeyRing(did, groupId);
    return Array.from(ring, ([epoch, key]) => ({ epoch, key })).sort((a, b) => a.epoch - b.epoch);
  }

  return {
    readKnownKeys,
    loadKnownKeys,
    changeKnownKeys,
    loadGroupKeyRing,
    putGroupKeys,
    heldGroupKeys,

    putGroupKey: (did: Did, groupId: string, epoch: number, key: Uint8Array) =>
      putGroupKeys(did, groupId, [{ epoch, key }]),

    /** Calls the listener each time a group's key has turned out to be wrong. */
    subscribeReplacedKeys: replacements.add,

    async saveGroupKeyRing(did: Did, groupId: string, keys: GroupKeyRing): Promise<void> {
      await changeKnownKeys(did, groupId, ({ votes }) => ({ keys, votes })).catch(
        logFailure('[group-keyring] save 失败:'),
      );
    },

    async getGroupKey(did: Did, groupId: string, epoch: number): Promise<Uint8Array | null> {
      return selectGroupKey(await loadGroupKeyRing(did, groupId), epoch) ?? null;
    },

    /**
     * This device's newest key. Encrypt messages with `sealingGroupKey` instead, because a removed
     * member may still have this one.
     */
    async currentGroupKey(
      did: Did,
      groupId: string,
    ): Promise<{ keyEpoch: number; key: Uint8Array } | null> {
      const newest = (await heldGroupKeys(did, groupId)).at(-1);
      return newest ? { keyEpoch: newest.epoch, key: newest.key } : null;
    },

    /** Removes all keys except those of the given epochs. */
    async pruneGroupKeyRing(did: Did, groupId: string, epochs: number[]): Promise<GroupKeyRing> {
      const prune = ({ keys, votes }: KnownKeys) => ({ keys: pruneGroupKeys(keys, epochs), votes });
      return (await changeKnownKeys(did, groupId, prune)).keys;
    },

    async clearGroupKeyRing(did: Did, groupId: string): Promise<void> {
      const key = keyOf(did, groupId);
      const remove = async () => {
        await store.remove(key).finally(() => cache.delete(key));
        await formerVotes.remove(did, groupId);
      };
      await inTurn(key, remove).catch(logFailure('[group-keyring] clear 失败:'));
    },
  };
}

const keyOf = (did: Did, groupId: string): string => `groupkeys.${didHex(did)}.${groupId}`;

const isAnyReplaced = (former: KnownKeys, { keys }: KnownKeys): boolean =>
  Array.from(former.keys).some(([epoch, key]) => keys.has(epoch) && keys.get(epoch) !== key);

// The stored form is a JSON object. It maps each epoch to its key in hex, and "votes" to the votes.

const encode = ({ keys, votes }: KnownKeys): string =>
  JSON.stringify({
    ...Object.fromEntries(Array.from(keys, ([epoch, key]) => [epoch, bytesToHex(key)])),
    votes: encodeVotes(votes),
  });

/**
 * Skips entries that are no keys. The votes are missing if an earlier version of the app has stored
 * the keys. Fails if the text is no JSON.
 */
function decode(text: string): { keys: GroupKeyRing; votes?: VotesByEpoch } {
  const { votes, ...keys } = Object(parseSecretJson(text));
  const members = Object.entries(keys);
  return {
    keys: new Map(
      members.flatMap(([name, value]): [number, Uint8Array][] => {
        const epoch = Number(name);
        const isKey = typeof value === 'string' && /^([0-9a-f]{2})+$/i.test(value);
        return isKey && Number.isInteger(epoch) && epoch >= 0 ? [[epoch, hexToBytes(value)]] : [];
      }),
    ),
    ...(votes && { votes: decodeVotes(votes) }),
  };
}
