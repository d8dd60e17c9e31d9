import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { CodedError } from '@/lib/errors';
import { DATABASE_IN_USE, openDatabase, removeDatabase } from '@/platform/database';
import { type AccountDb, createAccountDb } from './create-account-db';
import { stopQueueClock } from './queue-fixture';

beforeEach(stopQueueClock);
afterEach(() => vi.restoreAllMocks());

let lastRun = 0;

/** Opens real database files. Each test gets two identities of its own, `a` and `b`. */
function setUp() {
  const run = ++lastRun;
  const keys = new Map<string, string>();
  const driver = { open: vi.fn(openDatabase), remove: vi.fn(removeDatabase) };
  const keyStore = {
    get: vi.fn(async (name: string) => keys.get(name) ?? null),
    set: vi.fn(async (name: string, key: string) => void keys.set(name, key)),
    remove: vi.fn(async (name: string) => void keys.delete(name)),
  };
  const migrate = vi.fn((db: AccountDb) =>
    db.execAsync('CREATE TABLE IF NOT EXISTS t (text TEXT)'),
  );
  const start = () =>
    createAccountDb({ driver, keyStore, migrate, accountId: (did) => `${run}-${did}` });
  return {
    ...start(),
    restart: start,
    driver,
    keyStore,
    migrate,
    keys,
    keyOf: (did: string) => `sqlcipher.key.${run}-${did}`,
  };
}

const write = (db: AccountDb, text: string) => db.runAsync('INSERT INTO t VALUES (?)', [text]);
const texts = async (db: AccountDb | null) =>
  (await db?.getAllAsync<{ text: string }>('SELECT text FROM t'))?.map(({ text }) => text);

test('opens a database once for callers at once, and again under the kept key', async () => {
  const { openAccountDb, getAccountDb, closeAccountDb, driver, keys, keyOf } = setUp();
  expect(getAccountDb()).toBeNull();
  const [first, second] = await Promise.all([openAccountDb('a'), openAccountDb('a')]);
  expect(second).toBe(first);
  expect(getAccountDb()).toBe(first);
  expect(getAccountDb('b')).toBeNull();
  expect(driver.open).toHaveBeenCalledOnce();
  await write(first, 'kept');

  await closeAccountDb();
  expect(getAccountDb()).toBeNull();
  keys.set(keyOf('a'), keys.get(keyOf('a'))?.toUpperCase() ?? '');
  expect(await texts(await openAccountDb('a'))).toEqual(['kept']);
});

test('a read that fails for a moment is tried again, but not in the middle of a transaction', async () => {
  const { openAccountDb, driver } = setUp();
  const db = await openAccountDb('a');
  await write(db, 'kept');
  const [file] = await Promise.all(driver.open.mock.results.map(({ value }) => value));
  const fail = () => vi.spyOn(file, 'getAllAsync').mockRejectedValueOnce(new Error('I/O error'));
  fail();
  expect(await texts(db)).toEqual(['kept']);
  fail();
  await expect(db.withTransactionAsync(async () => void (await texts(db)))).rejects.toThrow('I/O');
});

test('switches identities: what was queued before still runs on the old database', async () => {
  const { openAccountDb, getAccountDb, accountDbDidHex, withOtherAccountDb, dbWrite } = setUp();
  const a = await openAccountDb('a');
  const queued = dbWrite(() => write(a, 'last words'));
  const switching = openAccountDb('b');
  expect([getAccountDb(), getAccountDb('a'), accountDbDidHex()]).toEqual([null, null, null]);
  const reading = withOtherAccountDb('a', texts);

  await queued;
  expect(getAccountDb('b')).toBeNull();
  const b = await switching;
  expect(getAccountDb('b')).toBe(b);
  expect(await reading).toEqual(['last words']);
  await expect(write(a, 'too late')).rejects.toThrow();
});

test.each([
  { loss: 'is gone', key: null },
  { loss: 'is damaged', key: 'a'.repeat(63) },
])('begins afresh when the key $loss', async ({ key }) => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  const { openAccountDb, closeAccountDb, keys, keyOf, restart } = setUp();
  await write(await openAccountDb('a'), 'lost');
  await closeAccountDb();
  keys.delete(keyOf('a'));
  if (key) keys.set(keyOf('a'), key);

  await write(await openAccountDb('a'), 'new');
  expect(warn).toHaveBeenCalledOnce();
  await closeAccountDb();
  expect(await texts(await restart().openAccountDb('a'))).toEqual(['new']);
});

test('keeps the file when the key is there but the opening fails', async () => {
  const { openAccountDb, getAccountDb, closeAccountDb, driver, migrate } = setUp();
  await write(await openAccountDb('a'), 'kept');
  await closeAccountDb();

  driver.open.mockRejectedValueOnce(new Error('disk I/O error'));
  await expect(openAccountDb('a')).rejects.toThrow('disk I/O error');
  migrate.mockRejectedValueOnce(new Error('duplicate column name'));
  await expect(openAccountDb('a')).rejects.toThrow('duplicate column name');
  expect(getAccountDb()).toBeNull();
  expect(await texts(await openAccountDb('a'))).toEqual(['kept']);
});

test('stores no key while another tab holds the databases', async () => {
  const { openAccountDb, driver, keys } = setUp();
  const inUse = new CodedError(DATABASE_IN_USE);
  driver.remove.mockRejectedValueOnce(inUse);
  await expect(openAccountDb('a')).rejects.toBe(inUse);
  expect(keys.size).toBe(0);
});

test.each(['get', 'set'] as const)(
  'a key store that fails to %s leaves the open database as it is',
  async (operation) => {
    const { openAccountDb, getAccountDb, keyStore } = setUp();
    const a = await openAccountDb('a');
    await write(a, 'kept');
    keyStore[operation].mockRejectedValueOnce(new Error('User interaction is not allowed'));
    await expect(openAccountDb('b')).rejects.toThrow('not allowed');
    expect(getAccountDb('a')).toBe(a);
    expect(await texts(a)).toEqual(['kept']);
    expect(await texts(await openAccountDb('b'))).toEqual([]);
  },
);

test('reads another identity without a switch', async () => {
  const { openAccountDb, getAccountDb, withOtherAccountDb, driver } = setUp();
  await write(await openAccountDb('a'), 'of a');
  const b = await openAccountDb('b');
  expect(await withOtherAccountDb('a', texts)).toEqual(['of a']);
  expect(await withOtherAccountDb('b', async (db) => db === b)).toBe(true);
  expect(getAccountDb()).toBe(b);

  driver.open.mockClear();
  expect(await withOtherAccountDb('nobody', texts)).toBeNull();
  expect(driver.open).not.toHaveBeenCalled();
});

test('deletes a database with its key', async () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  const { openAccountDb, getAccountDb, deleteAccountDb, keys, keyOf } = setUp();
  await write(await openAccountDb('a'), 'secret');
  await deleteAccountDb('a');
  expect(getAccountDb()).toBeNull();
  expect(keys.size).toBe(0);
  expect(warn).not.toHaveBeenCalled();
  expect(await texts(await openAccountDb('a'))).toEqual([]);

  keys.set(keyOf('b'), 'f'.repeat(64));
  await deleteAccountDb('b');
  expect(keys.has(keyOf('b'))).toBe(false);
  expect(warn).toHaveBeenCalledWith('[db] 删库文件失败(可能本就不存在):', expect.anything());
});

test('deletes a database that is still being opened', async () => {
  const { openAccountDb, getAccountDb, deleteAccountDb, keys } = setUp();
  const opening = openAccountDb('a');
  await deleteAccountDb('a');
  await opening;
  expect([getAccountDb(), keys.size]).toEqual([null, 0]);
});
