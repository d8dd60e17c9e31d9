import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import { equals } from 'uint8arrays/equals';
import { type Did, didHex } from '@/lib/did';
import { CodedError, logFailure } from '@/lib/errors';
import { createKeyedQueue } from '@/lib/keyed-queue';
import { createListeners } from '@/lib/listeners';
import { parseSecretJson } from '@/lib/secret-json';
import {
  addGroupKey,
  emptyKeyRing,
  type GroupKeyRing,
  pruneGroupKeys,
  selectGroupKey,
} from '@/services/crypto';
import type { SecretStore } from '@/services/groups/secret-store';
import type { EpochKey } from './epoch-key';
import { chainPosition, stepGroupKey } from './group-key-chain';

export type { GroupKeyRing } from '@/services/crypto';

/** Two different keys for one epoch. The first one stays, because messages may depend on it. */
export class GroupKeyConflictError extends CodedError {
  override name = 'GroupKeyConflictError';

  constructor(groupId: string, epoch: number) {
    super(
      'ERR_GROUP_KEY_CONFLICT',
      `[group-keyring] ${groupId.slice(0, 8)} epoch ${epoch} already holds a different key`,
    );
  }
}

/** Stores the keys of each group that an identity belongs to. */
export function createGroupKeyring(store: SecretStore) {
  const inTurn = createKeyedQueue();

  /** Cached keys. Each message needs one, and a phone's secure store takes milliseconds to read. */
  const rings = new Map<string, Promise<GroupKeyRing>>();
  const replacements = createListeners<[groupId: string]>('[group-keyring] new key not noticed:');

  /** The keys of a group that this device has. Fails if they can't be read. */
  async function readGroupKeyRing(did: Did, groupId: string): Promise<GroupKeyRing> {
    const key = keyOf(did, groupId);
    const known = rings.get(key);
    if (known) return known;
    const reading = store
      .get(key)
      .then((text) => (text === null ? emptyKeyRing() : decodeRing(text)));
    rings.set(key, reading);
    reading.catch(() => rings.delete(key));
    return reading;
  }

  async function write(did: Did, groupId: string, ring: GroupKeyRing): Promise<void> {
    const key = keyOf(did, groupId);
    rings.delete(key);
    await store.set(key, encodeRing(ring));
    rings.set(key, Promise.resolve(ring));
  }

  /**
   * Changes the stored keys of a group. Fails if they can't be read, because they would be
   * overwritten.
   */
  const change = (
    did: Did,
    groupId: string,
    next: (ring: GroupKeyRing) => GroupKeyRing,
  ): Promise<GroupKeyRing> =>
    inTurn(keyOf(did, groupId), async () => {
      const ring = await readGroupKeyRing(did, groupId);
      const changed = next(ring);
      if (changed !== ring) await write(did, groupId, changed);
      return changed;
    });

  /**
   * Loads the keys of a group that this device has. The result is empty if the stored keys can't be
   * read.
   */
  async function loadGroupKeyRing(did: Did, groupId: string): Promise<GroupKeyRing> {
    const ring = await readGroupKeyRing(did, groupId).catch(
      logFailure('[group-keyring] load 失败:'),
    );
    return ring ?? emptyKeyRing();
  }

  /** Stores all of the keys, or none if one of them contradicts a stored key. */
  const putGroupKeys = (
    did: Did,
    groupId: string,
    keys: readonly EpochKey[],
  ): Promise<GroupKeyRing> =>
    change(did, groupId, (held) =>
      keys.reduce((ring, { epoch, key }) => {
        const known = selectGroupKey(ring, epoch);
        if (!known) return addGroupKey(ring, epoch, key);
        if (bytesToHex(known) !== bytesToHex(key)) throw new GroupKeyConflictError(groupId, epoch);
        return ring;
      }, held),
    );

  /** The keys of a group that this device has, ordered by epoch, the oldest first. */
  async function heldGroupKeys(did: Did, groupId: string): Promise<EpochKey[]> {
    const ring = await loadGroupKeyRing(did, groupId);
    return Array.from(ring, ([epoch, key]) => ({ epoch, key })).sort((a, b) => a.epoch - b.epoch);
  }

  return {
    readGroupKeyRing,
    loadGroupKeyRing,
    putGroupKeys,
    heldGroupKeys,

    putGroupKey: (did: Did, groupId: string, epoch: number, key: Uint8Array) =>
      putGroupKeys(did, groupId, [{ epoch, key }]),

    /**
     * Replaces a group key that turned out to be wrong, and removes the later keys that were
     * derived from it, except those of the epochs in `lasting`.
     */
    async replaceGroupKey(
      did: Did,
      groupId: string,
      epoch: number,
      key: Uint8Array,
      lasting: readonly number[] = [],
    ): Promise<void> {
      let isReplaced = false;
      await change(did, groupId, (ring) => {
        const held = selectGroupKey(ring, epoch);
        if (held && equals(held, key)) return ring;
        isReplaced = !!held;
        return addGroupKey(withoutChain(ring, groupId, epoch, lasting), epoch, key);
      });
      if (isReplaced) replacements.tell(groupId);
    },

    /** Calls the listener each time a group's key has turned out to be wrong. */
    subscribeReplacedKeys: replacements.add,

    async saveGroupKeyRing(did: Did, groupId: string, ring: GroupKeyRing): Promise<void> {
      await write(did, groupId, ring).catch(logFailure('[group-keyring] save 失败:'));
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
    pruneGroupKeyRing: (did: Did, groupId: string, epochs: number[]): Promise<GroupKeyRing> =>
      change(did, groupId, (ring) => pruneGroupKeys(ring, epochs)),

    async clearGroupKeyRing(did: Did, groupId: string): Promise<void> {
      const key = keyOf(did, groupId);
      const remove = () => store.remove(key).finally(() => rings.delete(key));
      await inTurn(key, remove).catch(logFailure('[group-keyring] clear 失败:'));
    },
  };
}

const keyOf = (did: Did, groupId: string): string => `groupkeys.${didHex(did)}.${groupId}`;

/**
 * Removes the epoch's key, and those of the following epochs that were derived from it, except
 * those in `lasting`.
 */
function withoutChain(
  ring: GroupKeyRing,
  groupId: string,
  epoch: number,
  lasting: readonly number[],
): GroupKeyRing {
  const chain = new Set([epoch]);
  let key = selectGroupKey(ring, epoch);
  for (let next = chainPosition('normal', epoch) + 1; key; next += 1) {
    const held = selectGroupKey(ring, next);
    key = held && equals(held, stepGroupKey(key, groupId, next)) ? held : undefined;
    if (key) chain.add(next);
  }
  return pruneGroupKeys(
    ring,
    Array.from(ring.keys()).filter((other) => !chain.has(other) || lasting.includes(other)),
  );
}

// The stored form is a JSON object. It maps each epoch to its key in hex.

const encodeRing = (ring: GroupKeyRing): string =>
  JSON.stringify(Object.fromEntries(Array.from(ring, ([epoch, key]) => [epoch, bytesToHex(key)])));

/** Skips entries that are no keys. Fails if the text is no JSON. */
function decodeRing(text: string): GroupKeyRing {
  const members = Object.entries(parseSecretJson(text) as object);
  return new Map(
    members.flatMap(([name, value]): [number, Uint8Array][] => {
      const epoch = Number(name);
      const isKey = typeof value === 'string' && /^([0-9a-f]{2})+$/i.test(value);
      return isKey && Number.isInteger(epoch) && epoch >= 0 ? [[epoch, hexToBytes(value)]] : [];
    }),
  );
}
