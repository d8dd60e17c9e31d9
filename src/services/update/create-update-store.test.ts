import { beforeEach, expect, test, vi } from 'vitest';
import { parseAppVersion } from './app-version';
import { createUpdateStore } from './create-update-store';

const MANIFEST = { build: 42, version_name: '1.5', url: 'https://example.com' };

beforeEach(() => void vi.spyOn(console, 'warn').mockReturnValue());

function setUp(manifest: object = {}) {
  const stored = new Map<string, unknown>();
  const ports = {
    currentPlatform: () => 'android',
    nativeBuildVersion: vi.fn(() => ' 41 '),
    openUpgradeUrl: vi.fn(async () => {}),
    requestNotificationPermissionBestEffort: async () => {},
    fetchAppVersion: vi.fn(async () => parseAppVersion({ ...MANIFEST, ...manifest }, 'android')),
    kvGet: async (key: string) => stored.get(key),
    kvSet: async (key: string, value: unknown) => void stored.set(key, value),
    serverTimeNow: vi.fn(() => 1_000_000),
  };
  return { ports, start: () => createUpdateStore(ports) };
}

test('offers each build once', async () => {
  const { ports, start } = setUp();
  expect(await start().runColdStartCheck()).toBe(true);
  expect(await start().runColdStartCheck()).toBe(false);
  ports.fetchAppVersion.mockResolvedValue(parseAppVersion({ ...MANIFEST, build: 43 }, 'android'));
  expect(await start().runColdStartCheck()).toBe(true);
  ports.nativeBuildVersion.mockReturnValue('43');
  expect(await start().runColdStartCheck()).toBe(false);
});

test.each([
  [{ ttl: 60 }, 60_000],
  [{ ttl: 0 }, 300_000],
  [{ ttl: 'x' }, 300_000],
  [{}, 300_000],
])('an answer with %j holds for %i ms', async (manifest, ms) => {
  const { ports, start } = setUp(manifest);
  const store = start();
  await Promise.all([store.checkForUpdate(), store.checkForUpdate({ force: true })]);
  ports.serverTimeNow.mockReturnValue(1_000_000 + ms - 1);
  await store.checkForUpdate();
  expect(ports.fetchAppVersion).toHaveBeenCalledOnce();
  ports.serverTimeNow.mockReturnValue(1_000_000 + ms);
  await store.checkForUpdate();
  expect(ports.fetchAppVersion).toHaveBeenCalledTimes(2);
});

test('a failed check keeps what was found', async () => {
  const { ports, start } = setUp();
  const store = start();
  await store.checkForUpdate();
  ports.fetchAppVersion.mockRejectedValueOnce(new Error('offline'));
  expect(await store.checkForUpdate({ force: true })).toBeNull();
  expect(store.getUpdateInfo()).toMatchObject({ hasUpdate: true, build: 42, changelog: '' });
  ports.openUpgradeUrl.mockRejectedValueOnce(new Error('no browser'));
  expect(await store.triggerUpgrade()).toBe(false);
  expect(await store.triggerUpgrade()).toBe(true);
});

test.each([
  [null, '版本清单响应为空或非对象'],
  [{ ...MANIFEST, build: '12' }, '版本清单缺 build 或非数值：12'],
  [{ ...MANIFEST, version_name: '' }, '版本清单缺 version_name'],
  [{ ...MANIFEST, url: 5 }, '版本清单缺 url'],
])('refuses the manifest %j', (manifest, message) => {
  expect(() => parseAppVersion(manifest, 'ios')).toThrow(message);
});

test('takes whole builds, and only known platforms', () => {
  const manifest = parseAppVersion({ ...MANIFEST, build: 12.7, platform: 'web' }, 'ios');
  expect(manifest).toMatchObject({ build: 12, platform: 'ios' });
});
