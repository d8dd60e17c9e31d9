import { beforeEach, expect, test, vi } from 'vitest';
import { configureBuild } from '@/core/build-config';
import { canonicalDid } from '@/lib/did';
import {
  storeDeleteBackup,
  storeGetAccountIK,
  storeGetBackup,
  storeListDevices,
  storePublishDevice,
  storeRegisterDID,
  storeRenewBackup,
  warmStoreDevices,
} from './account-calls';
import { playStores } from './servers-fixture';

const ANN = canonicalDid('ab'.repeat(16));
const BLOBS = { encBlob: 'AQ==', encSalt: 'Ag==' };

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['Date'] });
  vi.spyOn(console, 'log').mockReturnValue();
  return () => void vi.useRealTimers();
});

test('a list of devices is shared while it is read, but not its entries', async () => {
  const { asked } = playStores(() => ({ devices: [{ deviceId: 'AA==' }] }));
  const [one, other] = await Promise.all([storeListDevices(ANN), storeListDevices(ANN)]);
  expect(asked).toHaveLength(1);
  expect(one).toEqual(other);
  expect(one?.[0]).not.toBe(other?.[0]);
});

test('a call takes the list that was read ahead, until it is old or the devices change', async () => {
  const { asked } = playStores(() => ({}));
  const listForCall = async () => {
    const before = asked.length;
    await storeListDevices(ANN, { maxStaleMs: 10_000 });
    return asked.length > before ? 'asked' : 'known';
  };
  const warmUp = async () => {
    const before = asked.length;
    warmStoreDevices(ANN);
    await vi.waitFor(() => expect(asked.length).toBeGreaterThan(before));
  };
  await warmUp();
  vi.setSystemTime(Date.now() + 9000);
  expect(await listForCall()).toBe('known');
  vi.setSystemTime(Date.now() + 1001);
  expect(await listForCall()).toBe('asked');

  await warmUp();
  expect(await listForCall()).toBe('known');
  await storePublishDevice(ANN, {});
  expect(await listForCall()).toBe('asked');
});

const useTwoStores = () =>
  configureBuild({
    LOCAL_NETWORK: false,
    STORE_SWARM0_URL: 'https://store.example',
    STORE_SWARM1_URL: 'https://second.example',
  });

test.each([
  { name: 'also where an older copy lies', found: true, written: ['store', 'second'] },
  { name: 'only where it belongs', found: false, written: ['store'] },
])('a backup with a new password is put $name', async ({ found, written }) => {
  useTwoStores();
  const { asked } = playStores(() => ({ found }));
  const gating = { oidc: {} } as unknown as Parameters<typeof storeRenewBackup>[1];
  await storeRenewBackup({ index: 'AQ==', gating, blobs: BLOBS }, gating);
  const puts = asked.filter(({ path }) => path === '/v1/backup/put');
  expect(puts.map(({ host }) => host)).toEqual(written.map((name) => `${name}.example`));
});

test('a backup is looked for in every store that may have it', async () => {
  useTwoStores();
  const { asked } = playStores(({ host }) =>
    host === 'second.example' ? { found: true, blobs: BLOBS, deleted: true } : { found: false },
  );
  const body = { index: 'AQ==', gating: { oidc: {} } } as unknown as Parameters<
    typeof storeGetBackup
  >[0];
  expect(await storeGetBackup(body)).toEqual(BLOBS);
  expect(await storeDeleteBackup(body)).toBe(true);
  const both = ['store.example', 'second.example'];
  expect(asked.map(({ host }) => host)).toEqual([...both, ...both]);
});

test('while no relay can say where an identity belongs, no store is asked for it', async () => {
  useTwoStores();
  configureBuild({ RELAYS: [] });
  const { asked } = playStores(() => ({}));
  const registration = {} as Parameters<typeof storeRegisterDID>[1];
  const calls = [storeGetAccountIK(ANN), storeRegisterDID(ANN, registration)];
  for (const call of [...calls, storeListDevices(ANN)]) {
    await expect(call).rejects.toMatchObject({ code: 'ERR_NETWORK' });
  }
  expect(asked).toEqual([]);
});
