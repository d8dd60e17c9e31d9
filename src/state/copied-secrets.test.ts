import { expect, test, vi } from 'vitest';
import { nodeFolder } from '@/platform/storage/node-folder';
import type { SecureStore } from '@/platform/storage/secure-store';

vi.spyOn(console, 'warn').mockReturnValue();

/**
 * `expo-secure-store` on Android, which has an encryption key for each service. If the key store
 * fails, it says that there is no key: reading a secret then deletes it, and writing one makes a
 * new key.
 */
const android = vi.hoisted(() => {
  const entries = new Map<string, { text: string; key: object | undefined }>();
  const keys = new Map<string, object>();
  const phone = { entries, failures: 0 };
  const keyOf = (service: string) => {
    phone.failures -= 1;
    return phone.failures < 0 ? keys.get(service) : undefined;
  };
  const secureStore: SecureStore = {
    async getItem(name, { service = '' } = {}) {
      const entry = entries.get(`${service}/${name}`);
      if (!entry || entry.key === keyOf(service)) return entry?.text ?? null;
      entries.delete(`${service}/${name}`);
      return null;
    },
    async setItem(name, text, { service = '' } = {}) {
      const key = keyOf(service) ?? {};
      keys.set(service, key);
      entries.set(`${service}/${name}`, { text, key });
    },
    removeItem: async (name, { service = '' } = {}) => void entries.delete(`${service}/${name}`),
    canUseBiometrics: () => false,
  };
  return { phone, secureStore };
});

vi.mock('@/platform/storage/secure-store', () => ({ ...android, writesAllEntries: true }));

/** Starts the app anew. What it had in memory is gone. */
async function start() {
  vi.stubEnv('MESSENGER_DATA', nodeFolder('phone'));
  vi.resetModules();
  return import('./persist-secrets');
}

test.each([
  { moment: 'once, while a secret is read', failures: 1 },
  { moment: 'for a longer time', failures: Number.POSITIVE_INFINITY },
])('nothing is lost if the key store fails $moment', async ({ failures }) => {
  const { vitalSecrets, messageSecrets } = await start();
  await vitalSecrets.set('database', 'key');
  await messageSecrets.set('session', 'text');

  for (let time = 0; time < 2; time += 1) {
    const { vitalSecrets, messageSecrets } = await start();
    const read = () =>
      Promise.all([vitalSecrets.get('database'), messageSecrets.get('session')]).catch(() => null);
    android.phone.failures = failures;
    expect(await read()).toEqual(failures === 1 ? ['key', 'text'] : null);
    android.phone.failures = 0;
    expect(await read()).toEqual(['key', 'text']);
  }
});

test.each([
  { version: 'an earlier version of the app', copied: null },
  { version: 'an app that ended before it was copied', copied: 'old' },
])('a secret that was stored by $version gets its copy when it is read', async ({ copied }) => {
  const before = await start();
  if (copied) await before.vitalSecrets.set('device', copied);
  await before.secureStorage.set('device', 'keys');

  const { vitalSecrets, secureStorage } = await start();
  expect(await vitalSecrets.get('device')).toBe('keys');
  await vi.waitFor(async () => expect(await secureStorage.get('copy.device')).toBe('keys'));

  // Android makes a new key for this text, and loses the one of all others.
  android.phone.failures = 1;
  await secureStorage.set('other', 'text');
  expect(await vitalSecrets.get('device')).toBe('keys');
  expect(await secureStorage.get('device')).toBe('keys');
  await vitalSecrets.remove('device');
});

test('what was removed never comes back from its copy', async () => {
  const { secureStorage, vitalSecrets } = await start();
  await vitalSecrets.set('lock', 'PIN');
  // An earlier version of the app doesn't know of the copy.
  await secureStorage.remove('lock');
  expect(await vitalSecrets.get('lock')).toBeNull();

  await Promise.all([vitalSecrets.set('lock', 'PIN'), vitalSecrets.remove('lock')]);
  expect(await vitalSecrets.get('lock')).toBeNull();
  expect([...android.phone.entries.keys()].join()).not.toContain('lock');
});

test('no other secret is lost if the key store fails while one and its copy are stored', async () => {
  const { vitalSecrets, secureStorage } = await start();
  await vitalSecrets.set('database', 'key');
  await vi.waitFor(async () => expect(await secureStorage.get('copy.database')).toBe('key'));

  android.phone.failures = 2;
  await vitalSecrets.set('device', 'keys');
  await vi.waitFor(async () => expect(await secureStorage.get('copy.device')).toBe('keys'));
  expect(await vitalSecrets.get('database')).toBe('key');
});
