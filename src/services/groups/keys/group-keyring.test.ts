import { expect, test, vi } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { hasCode } from '@/lib/errors';
import { memorySecrets } from '@/services/groups/secret-store-fixture';
import { createGroupKeyring } from './create-group-keyring';

const BODY = 'ab'.repeat(16);
const DID = canonicalDid(BODY);
const GROUP = '0123456789abcdef'.repeat(2);
const ENTRY = `groupkeys.${BODY}.${GROUP}`;
const key = (byte: number) => new Uint8Array(32).fill(byte);

function setUp(stored?: string) {
  const { store, entries } = memorySecrets();
  if (stored !== undefined) entries.set(ENTRY, stored);
  const warn = vi.spyOn(console, 'warn').mockClear().mockReturnValue();
  const formerVotes = { read: async () => new Map(), remove: async () => {} };
  return { ring: createGroupKeyring(store, formerVotes), store, entries, warn };
}

test('keeps keys by epoch, in a form that stays', async () => {
  const { ring, store, entries } = setUp();
  expect(await ring.currentGroupKey(DID, GROUP)).toBeNull();

  const epochs = [10, 2, 0].map((epoch) => ({ epoch, key: key(epoch) }));
  await ring.putGroupKeys(DID, GROUP, epochs);
  expect((await ring.heldGroupKeys(DID, GROUP)).map(({ epoch }) => epoch)).toEqual([0, 2, 10]);
  expect(await ring.currentGroupKey(DID, GROUP)).toEqual({ keyEpoch: 10, key: key(10) });
  expect(await ring.getGroupKey(DID, GROUP, 2)).toEqual(key(2));

  store.set.mockClear();
  await ring.putGroupKey(DID, GROUP, 2, key(2));
  expect(store.set).not.toHaveBeenCalled();

  await ring.pruneGroupKeyRing(DID, GROUP, [2, 3]);
  expect(entries.get(ENTRY)).toBe(`{"2":"${'02'.repeat(32)}","votes":{}}`);
  await ring.clearGroupKeyRing(DID, GROUP);
  expect(entries.size).toBe(0);
});

test('a key that contradicts a held one stores nothing of its put', async () => {
  const { ring } = setUp();
  await ring.putGroupKey(DID, GROUP, 3, key(1));

  const put = ring.putGroupKeys(DID, GROUP, [
    { epoch: 2, key: key(2) },
    { epoch: 3, key: key(3) },
  ]);
  await expect(put).rejects.toThrow(
    '[group-keyring] 01234567 epoch 3 already holds a different key',
  );
  expect(hasCode(await put.catch((error) => error), 'ERR_GROUP_KEY_CONFLICT')).toBe(true);
  expect(await ring.heldGroupKeys(DID, GROUP)).toEqual([{ epoch: 3, key: key(1) }]);
});

test('puts at the same time all land, also after one that failed', async () => {
  const { ring, store } = setUp();
  store.set.mockRejectedValueOnce(new Error('full'));
  const puts = [1, 2, 3].map((epoch) => ring.putGroupKey(DID, GROUP, epoch, key(epoch)));
  expect((await Promise.allSettled(puts)).map(({ status }) => status)).toEqual([
    'rejected',
    'fulfilled',
    'fulfilled',
  ]);
  expect((await ring.heldGroupKeys(DID, GROUP)).map(({ epoch }) => epoch)).toEqual([2, 3]);
});

test('leaves out damaged members, and never overwrites an entry that it can not read', async () => {
  const good = 'AB'.repeat(32);
  const members = { 1: good, '-1': good, 1.5: good, x: good, 2: 'no hex', 3: 7 };
  const { ring: whole } = setUp(JSON.stringify(members));
  expect(await whole.heldGroupKeys(DID, GROUP)).toEqual([{ epoch: 1, key: key(0xab) }]);

  const { ring, entries, warn } = setUp('{"1":"c0ffee');
  expect(await ring.heldGroupKeys(DID, GROUP)).toEqual([]);
  await expect(ring.putGroupKey(DID, GROUP, 1, key(1))).rejects.toThrow();
  await expect(ring.pruneGroupKeyRing(DID, GROUP, [])).rejects.toThrow();
  expect(entries.get(ENTRY)).toBe('{"1":"c0ffee');

  expect(warn).toHaveBeenCalledWith('[group-keyring] load 失败:', expect.any(String));
  expect(JSON.stringify(warn.mock.calls)).not.toContain('c0ffee');
});
