import { afterEach, expect, test, vi } from 'vitest';
import type { SecureStore } from '@/platform/storage/secure-store';
import { createMobileSecureStorage } from './mobile-secure-storage';

const migration = { service: 'vault', accessible: 'afterFirstUnlock' } as const;
const KEY = 'device.session.v1.0f0f0f0f0f0f';

afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/**
 * Entries are named `key` as an older version of the app has stored them, and `vault/key` once they
 * were moved.
 */
function setUp(entries: Record<string, string> = {}) {
  const kept = new Map(Object.entries(entries));
  const nameOf = (key: string, service?: string) => (service ? `${service}/${key}` : key);
  const store = {
    getItem: vi.fn(async (key, options) => kept.get(nameOf(key, options?.service)) ?? null),
    setItem: vi.fn(
      async (key, text, options) => void kept.set(nameOf(key, options?.service), text),
    ),
    removeItem: vi.fn(async (key, options) => void kept.delete(nameOf(key, options?.service))),
    canUseBiometrics: () => false,
  } satisfies SecureStore;
  const hooks = { onFirstAccess: vi.fn(), onRead: vi.fn() };
  const storage = createMobileSecureStorage({ store, migration, hooks });
  const oldReads = () => store.getItem.mock.calls.filter(([, options]) => !options).length;
  return { ...storage, store, kept, hooks, oldReads };
}

test('moves an old entry to its new place when it is first read', async () => {
  const { get, kept, oldReads } = setUp({ [KEY]: 'secret' });
  expect(await get(KEY)).toBe('secret');
  expect([...kept]).toEqual([[`vault/${KEY}`, 'secret']]);
  expect(await get(KEY)).toBe('secret');
  expect(oldReads()).toBe(1);
});

test('looks once for an old entry that is not there', async () => {
  const { get, oldReads, resetMigrationMemo } = setUp();
  expect([await get(KEY), await get(KEY), oldReads()]).toEqual([null, null, 1]);
  resetMigrationMemo();
  await get(KEY);
  expect(oldReads()).toBe(2);
});

test('keeps the old entry while the new one does not hold the same', async () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  const { get, store, kept } = setUp({ [KEY]: 'secret' });
  store.setItem.mockImplementationOnce(async () => void kept.set(`vault/${KEY}`, 'sec'));
  expect(await get(KEY)).toBe('secret');
  expect(kept.get(KEY)).toBe('secret');
  expect(warn).toHaveBeenCalledWith('[persist] 迁移核对不一致,保留旧条目:', KEY.slice(0, 24));
});

test('does not wait for ever for the old place, and tries it again', async () => {
  vi.useFakeTimers();
  const { get, store } = setUp({ [KEY]: 'secret' });
  store.getItem.mockResolvedValueOnce(null).mockReturnValueOnce(new Promise(() => {}));
  const reading = expect(get(KEY)).rejects.toThrow(
    'User interaction is not allowed: legacy Keychain read timed out',
  );
  await vi.advanceTimersByTimeAsync(1000);
  await reading;
  expect(await get(KEY)).toBe('secret');
});

test('writing and removing leave nothing in the old place', async () => {
  const { set, remove, store, kept } = setUp({ [KEY]: 'old' });
  await set(KEY, 'new');
  expect([...kept]).toEqual([[`vault/${KEY}`, 'new']]);
  kept.set(KEY, 'old');
  await remove(KEY);
  expect(kept.size).toBe(0);
  store.removeItem.mockRejectedValueOnce(new Error('locked'));
  await set(KEY, 'newer');
  expect(kept.get(`vault/${KEY}`)).toBe('newer');
});

test('times the first access and every reading, also those that fail', async () => {
  const { get, set, hooks, store } = setUp();
  store.getItem.mockRejectedValueOnce(new Error('locked'));
  await Promise.allSettled([get(KEY), get(KEY), set(KEY, 'text')]);
  expect(hooks.onFirstAccess).toHaveBeenCalledOnce();
  expect(hooks.onRead).toHaveBeenCalledTimes(2);
});

test('without a secure store every operation fails', async () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  const { get, set, remove } = createMobileSecureStorage({ store: null });
  for (const operation of [get(KEY), set(KEY, 'text'), remove(KEY)]) {
    await expect(operation).rejects.toMatchObject({
      name: 'SecureStorageUnavailableError',
      code: 'ERR_SECURE_STORAGE_UNAVAILABLE',
    });
  }
  expect(warn.mock.calls[0]).toEqual([
    `[secure-storage] ERR_SECURE_STORAGE_UNAVAILABLE: get ${KEY.slice(0, 24)}`,
  ]);
});
