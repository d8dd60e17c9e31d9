import { afterEach, expect, test, vi } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { newGroupId } from '@/services/groups/normal/group-id';
import { secretStore } from '@/services/groups/secret-store';
import { kvSet } from '@/state/persist';
import { stepChain } from './group-key-chain';
import { getGroupKey } from './group-keyring';
import { OWN_DEVICE } from './key-votes';
import {
  isKeyConfirmed,
  keysToTry,
  noteOpened,
  putDerivedKeys,
  putGivenKey,
  putOwnersKey,
} from './unconfirmed-keys';

const DID = canonicalDid('a1'.repeat(16));
const keyOf = (byte: number) => new Uint8Array(32).fill(byte);

afterEach(() => void vi.restoreAllMocks());

/** "ben:2" gives key 2, and "ben reads 2" decrypts a text of Ben with it. */
async function play(groupId: string, event: string): Promise<void> {
  const [, name = '', reads, byte] = /^(.+?)(:| reads )(\d)$/.exec(event) ?? [];
  const given = { epoch: 3, key: keyOf(Number(byte)) };
  if (name === 'owner') await putOwnersKey(DID, groupId, given.epoch, given.key);
  else if (reads === ':') await putGivenKey(DID, groupId, given, name).catch(() => {});
  else await noteOpened(DID, groupId, given, name);
}

const usedIn = async (groupId: string) => (await getGroupKey(DID, groupId, 3))?.[0];

test.each([
  { events: ['mallory:1', 'ben:2'], used: 1 },
  { events: ['mallory:1', 'ben:2', 'cat:2'], used: 2 },
  { events: ['mallory:1', 'mallory:2', 'mallory:1'], used: 1 },
  { events: ['mallory:1', 'ben:2', 'cat reads 2'], used: 2 },
  { events: ['mallory:1', `${OWN_DEVICE}:2`], used: 2 },
  { events: ['ben:2', 'cat reads 2', `${OWN_DEVICE}:1`], used: 2 },
  { events: ['mallory:1', 'owner:2', 'ben:1', 'cat:1', `${OWN_DEVICE}:1`], used: 2 },
])('after $events, key $used is used', async ({ events, used }) => {
  const groupId = newGroupId();
  for (const event of events) await play(groupId, event);
  expect(await usedIn(groupId)).toBe(used);
  expect(await isKeyConfirmed(DID, groupId, 3)).toBe(events.includes('owner:2'));
});

test('a phone that dies at any write takes no false key for a confirmed one', async () => {
  const { set } = secretStore;
  const events = ['mallory:1', 'ben:2', 'cat:2', 'owner:4'];
  for (let write = 1; write <= 8; write += 1) {
    const groupId = newGroupId();
    let left = write;
    vi.spyOn(secretStore, 'set').mockImplementation(async (...entry) => {
      left -= 1;
      if (left === 0) throw new Error('the phone is off');
      await set(...entry);
    });
    for (const event of events) {
      // What the phone hadn't finished comes again.
      for (const _ of ['first', 'again']) await play(groupId, event).catch(() => {});
      if (event !== 'owner:4') expect(await isKeyConfirmed(DID, groupId, 3)).toBe(false);
    }
    expect([write, await usedIn(groupId)]).toEqual([write, 4]);
  }
});

test('what follows from a false key goes with it, and nobody but the owner replaces what follows from the right one', async () => {
  const groupId = newGroupId();
  const follow = (byte: number) => stepChain(keyOf(byte), 3, 4, groupId);
  await play(groupId, 'mallory:1');
  await putDerivedKeys(DID, groupId, follow(1), true);
  expect(await isKeyConfirmed(DID, groupId, 4)).toBe(false);
  await play(groupId, 'owner:2');
  expect(await getGroupKey(DID, groupId, 4)).toBeNull();

  await putDerivedKeys(DID, groupId, follow(2), false);
  const lie = { epoch: 4, key: keyOf(1) };
  for (const name of ['mallory', 'max', OWN_DEVICE]) {
    await expect(putGivenKey(DID, groupId, lie, name)).rejects.toThrow();
  }
  await putOwnersKey(DID, groupId, 4, keyOf(5));
  expect(await keysToTry(DID, groupId, 4)).toEqual([keyOf(5)]);
});

test('a key of the owner for a far epoch holds nothing up', async () => {
  const groupId = newGroupId();
  await play(groupId, 'mallory:1');
  await putOwnersKey(DID, groupId, 5, keyOf(5));
  // A loop over all epochs up to this one would never end.
  await putOwnersKey(DID, groupId, 2 ** 50, keyOf(6));
  await play(groupId, 'owner:2');
  const held = [3, 5, 2 ** 50].map((epoch) => getGroupKey(DID, groupId, epoch));
  expect((await Promise.all(held)).map((key) => key?.[0])).toEqual([2, 5, 6]);
});

test('no number of members takes away what the owner has confirmed', async () => {
  const groupId = newGroupId();
  const [next] = stepChain(keyOf(2), 3, 4, groupId);
  await putOwnersKey(DID, groupId, 4, next?.key ?? keyOf(0));
  for (const event of ['ben:2', 'mallory:1', 'max:1']) await play(groupId, event);
  expect([await usedIn(groupId), await getGroupKey(DID, groupId, 4)]).toEqual([1, next?.key]);
});

test.each([
  { form: 'with votes', votes: `{"3":{"ben":"${'01'.repeat(32)}"}}`, epochs: [] },
  { form: 'only as a list of epochs', votes: null, epochs: [3] },
])(
  'what an earlier version of the app has noted beside the keys, $form, still counts',
  async (row) => {
    const groupId = newGroupId();
    const name = `${'a1'.repeat(16)}.${groupId}`;
    await secretStore.set(`groupkeys.${name}`, `{"3":"${'01'.repeat(32)}"}`);
    if (row.votes) await secretStore.set(`group-keys-unconfirmed.${name}`, row.votes);
    await kvSet(`group-doubts.${name}`, row.epochs);
    expect([await usedIn(groupId), await isKeyConfirmed(DID, groupId, 3)]).toEqual([1, false]);
    await play(groupId, 'owner:2');
    expect([await usedIn(groupId), await isKeyConfirmed(DID, groupId, 3)]).toEqual([2, true]);
  },
);

test('after 200 people have joined, the keys that follow are saved at once', async () => {
  const groupId = newGroupId();
  await putOwnersKey(DID, groupId, 1, keyOf(1));
  const set = vi.spyOn(secretStore, 'set');
  await putDerivedKeys(DID, groupId, stepChain(keyOf(1), 1, 201, groupId), false);
  expect(set).toHaveBeenCalledOnce();
});
