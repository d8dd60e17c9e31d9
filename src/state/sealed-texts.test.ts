import { expect, test, vi } from 'vitest';
import { createMobilePreferences } from './mobile-preferences';
import { createSealedTexts } from './sealed-texts';

vi.spyOn(console, 'warn').mockReturnValue();

const NAME = 'dr.session.v1.0f';

/**
 * The returned `secrets` stand in for a secure store that writes all its entries with each change.
 */
function setUp() {
  const texts = new Map<string, string>();
  const kept = new Map<string, string>();
  const secrets = {
    get: vi.fn(async (name: string) => kept.get(name) ?? null),
    set: vi.fn(async (name: string, text: string) => void kept.set(name, text)),
    remove: vi.fn(async (name: string) => void kept.delete(name)),
  };
  const store = createMobilePreferences({
    getItem: async (name) => texts.get(name) ?? null,
    setItem: async (name, text) => void texts.set(name, text),
    removeItem: async (name) => void texts.delete(name),
    removeItems: async () => {},
    keys: async () => [...texts.keys()],
  });
  const start = () => createSealedTexts(store, secrets, secrets);
  return { texts, kept, store, secrets, start };
}

test('changes are sealed, and cost the secure store nothing', async () => {
  const { texts, kept, secrets, start } = setUp();
  const sealed = start();
  await Promise.all([sealed.set(NAME, 'first'), sealed.set('other', 'text')]);
  const writes = () => secrets.set.mock.calls.length + secrets.remove.mock.calls.length;
  const before = writes();
  for (let n = 0; n <= 100; n += 1) await sealed.set(NAME, `今天 ${n}`);
  expect(writes()).toBe(before);
  expect([...texts.values(), ...kept.values()].join()).not.toContain('今天');

  expect(await start().get(NAME)).toBe('今天 100');
  texts.set(`sealed.${NAME}`, texts.get('sealed.other') ?? '');
  expect(await start().get(NAME)).toBeNull();
});

test('what earlier versions have stored is there, and never comes back once it has changed', async () => {
  const { kept, secrets, start } = setUp();
  for (const name of [NAME, 'other']) kept.set(name, 'former');
  expect(await start().get(NAME)).toBe('former');

  // Simulates an app that is closed after the new text was stored, but before the old one is
  // removed.
  secrets.remove.mockRejectedValueOnce(new Error('killed'));
  await start().set(NAME, 'new');
  expect(kept.get(NAME)).toBe('former');
  expect(await start().get(NAME)).toBe('new');
  secrets.remove.mockRejectedValueOnce(new Error('killed'));
  await expect(start().remove(NAME)).rejects.toThrow('killed');
  expect(await start().get(NAME)).toBe('new');
  await start().remove(NAME);
  expect(await start().get(NAME)).toBeNull();
  expect(await start().get('other')).toBe('former');
});

test('a key store that fails loses nothing', async () => {
  const { kept, store, secrets, start } = setUp();
  await start().set(NAME, 'text');
  const locked = start();
  secrets.get.mockRejectedValueOnce(new Error('busy')).mockRejectedValueOnce(new Error('busy'));
  await expect(locked.get(NAME)).rejects.toThrow('User interaction is not allowed');
  await expect(locked.set(NAME, 'new')).rejects.toThrow('User interaction is not allowed');
  expect(await locked.get(NAME)).toBe('text');
  vi.spyOn(store, 'getString').mockRejectedValueOnce(new Error('disk I/O error'));
  await expect(locked.get(NAME)).rejects.toThrow('User interaction is not allowed');

  // Earlier versions of the app have stored a copy of the key.
  kept.set('sealing.key.copy.v1', kept.get('sealing.key.v1') ?? '');
  kept.delete('sealing.key.v1');
  expect(await start().get(NAME)).toBe('text');

  kept.clear();
  const anew = start();
  expect(await anew.get(NAME)).toBeNull();
  await anew.set(NAME, 'new');
  expect(await anew.get(NAME)).toBe('new');
});
