import { expect, test, vi } from 'vitest';
import { createMobilePreferences } from './mobile-preferences';
import { createOwnedEntries } from './owned-entries';

const [ANN, BEN] = ['a'.repeat(32), 'b'.repeat(32)];

function setUp() {
  const texts = new Map<string, string>();
  const secrets = new Map<string, string>();
  const remove = vi.fn(async (key: string) => void secrets.delete(key));
  const store = createMobilePreferences({
    getItem: async (key) => texts.get(key) ?? null,
    setItem: async (key, text) => void texts.set(key, text),
    removeItem: async (key) => void texts.delete(key),
    removeItems: async (keys) => keys.forEach((key) => void texts.delete(key)),
    keys: async () => [...texts.keys()],
  });
  const set = vi.fn(async (key: string, text: string) => void secrets.set(key, text));
  const start = () => createOwnedEntries(store, { set, remove });
  return { texts, secrets, set, remove, start };
}

test('with an identity goes what is its own, not what others have of it', async () => {
  const { texts, secrets, start } = setUp();
  const others = [`contacts.${BEN}.${ANN}`, 'auth.accounts.v1'];
  for (const name of [...others, `contacts.${ANN}.${BEN}`, `calls:did:zq:${ANN}`]) {
    texts.set(name, '');
  }
  for (const key of [`gk.${ANN}.${BEN}`, `gk.${BEN}.${ANN}`]) await start().setSecret(key, 'key');
  // Damaged records may have no owner.
  await start().removeOwned(undefined as never);
  expect(texts.size + secrets.size).toBe(8);

  await start().removeOwned(ANN);
  expect([...texts.keys()]).toEqual([...others, `secret.gk.${BEN}.${ANN}`]);
  expect([...secrets.keys()]).toEqual([`gk.${BEN}.${ANN}`]);
});

test('a secret that cannot be removed is told, and found again the next time', async () => {
  const { secrets, remove, start } = setUp();
  const entries = start();
  for (const name of ['one', 'two']) await entries.setSecret(`${name}.${ANN}`, 'key');
  remove.mockRejectedValueOnce(new Error('locked'));
  await expect(entries.removeOwned(ANN)).rejects.toThrow('locked');
  expect(secrets.size).toBe(1);
  await start().removeOwned(ANN);
  expect(secrets.size).toBe(0);
});

test('a secret that was just being stored when its owner went is found the next time', async () => {
  const { secrets, set, start } = setUp();
  const entries = start();
  await entries.setSecret(ANN, 'key');
  set.mockImplementationOnce(async (key, text) => {
    // Stores the secret so late that `removeOwned` would end earlier if it didn't wait for this.
    await new Promise((resolve) => setTimeout(resolve));
    secrets.set(key, text);
  });
  await Promise.all([entries.setSecret(ANN, 'newer'), entries.removeOwned(ANN)]);
  await entries.removeOwned(ANN);
  expect(secrets.size).toBe(0);
});

test('secrets that an earlier installation has left are told from those of this one', async () => {
  const { texts, start } = setUp();
  const isOurs = () => start().isOfThisInstallation('lock');
  await start().setSecret('lock', 'PIN');
  expect(await isOurs()).toBe(true);
  texts.clear();
  expect(await isOurs()).toBe(false);
});
