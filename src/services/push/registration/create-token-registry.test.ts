import { bytesToHex } from '@noble/hashes/utils.js';
import { expect, test, vi } from 'vitest';
import { canonicalDid, type Did } from '@/lib/did';
import { x25519KeyPair } from '@/services/crypto/primitives';
import type { DeviceSession } from '@/services/e2ee/device-record';
import { ServiceError } from '@/services/http/service-error';
import { createTokenRegistry, type PushTokenState } from './create-token-registry';
import type { PushTokenEntry } from './push-gateway';

const ANN = canonicalDid('a'.repeat(32));
const BEN = canonicalDid('b'.repeat(32));
const STATE = `push.token.state.v1.${'a'.repeat(32)}`;
const PENDING = 'push.token.pending.v1';
const DEVICE = 'd'.repeat(32);
const NOW = 1_700_000_000_000;
const DAY = 24 * 60 * 60_000;

const PUSH_KEY = x25519KeyPair().publicKey;

const HELD: PushTokenState = {
  ...{ token: 'token', deviceId: DEVICE, platform: 'android', channel: 'fcm' },
  pushKey: bytesToHex(PUSH_KEY),
  ...{ keyId: 1, ver: 5, notAfter: NOW + 90 * DAY, at: NOW - DAY },
};

function setUp(state: PushTokenState | null = null) {
  for (const level of ['log', 'info', 'warn'] as const) vi.spyOn(console, level).mockReturnValue();
  const stored = new Map<string, unknown>([[STATE, state]]);
  const current = { did: ANN as Did | null };
  const clock = { now: NOW };
  const entries: PushTokenEntry[] = [];
  const acquired = { token: 'token', channelId: 'fcm', platform: 'android' };
  const ports = {
    loadSession: vi.fn(async (did: Did) => ({ did, deviceId: DEVICE }) as DeviceSession | null),
    acquireToken: vi.fn(async () => acquired as (typeof acquired & { voipToken?: string }) | null),
    gateway: {
      getPushKey: vi.fn(async () => ({ keyId: 1, pubkey: PUSH_KEY, notAfter: 0 })),
      putPushToken: vi.fn(async (_: DeviceSession, entry: PushTokenEntry) => {
        entries.push(entry);
      }),
    },
    wantsCallKit: vi.fn(async () => true),
  };
  const registry = createTokenRegistry({
    ...ports,
    currentIdentity: () => current.did,
    now: () => clock.now,
    kvGet: async (key) => structuredClone(stored.get(key)),
    kvSet: async (key, value) => void stored.set(key, value),
  });
  return { ...ports, clock, current, entries, registry, stored };
}

test('the store learns of the phone once, and again when something has changed', async () => {
  const { acquireToken, entries, registry, stored, wantsCallKit } = setUp();
  const heard = vi.fn();
  registry.subscribeRegistration(heard);
  const both = [registry.registerAllAccounts(), registry.registerAllAccounts()];
  const ver = NOW / 1000;
  expect(await Promise.all(both)).toEqual([
    { ok: true, skipped: false, ver },
    { ok: true, skipped: true, ver },
  ]);

  const withVoip = { token: 'token', voipToken: 'calls', channelId: 'fcm', platform: 'android' };
  acquireToken.mockResolvedValue(withVoip);
  await registry.registerAllAccounts();
  expect(await registry.registeredWithVoip(ANN)).toBe(true);
  wantsCallKit.mockResolvedValue(false);
  await registry.registerAllAccounts();
  expect(await registry.registeredWithVoip(ANN)).toBe(false);
  expect(entries.map((entry) => [entry.ver, Boolean(entry.encVoipToken)])).toEqual([
    [ver, false],
    [ver + 1, true],
    [ver + 2, false],
  ]);
  expect(heard).toHaveBeenCalledTimes(3);
  expect(stored.get(PENDING)).toEqual([]);
});

test.each([
  { name: 'nothing has changed', held: {}, writes: 0 },
  { name: 'the token is another', held: { token: 'old' }, writes: 1 },
  { name: 'the device is another', held: { deviceId: 'e'.repeat(32) }, writes: 1 },
  { name: 'the push key is another', held: { keyId: 2 }, writes: 1 },
  { name: 'the push key was false', held: { pushKey: 'ab' }, writes: 1 },
  { name: 'the key ends within a day', held: { notAfter: NOW + DAY - 1 }, writes: 1 },
  { name: 'the key ends later', held: { notAfter: NOW + DAY }, writes: 0 },
  { name: 'a week has passed', held: { at: NOW - 7 * DAY }, writes: 1 },
  { name: 'a week has not quite passed', held: { at: NOW - 7 * DAY + 1 }, writes: 0 },
])('writes $writes times when $name', async ({ held, writes }) => {
  const { entries, registry } = setUp({ ...HELD, ...held });
  await registry.registerAllAccounts();
  expect(entries).toHaveLength(writes);
});

test('what fails for now is tried again, unless the identity has left', async () => {
  const { current, entries, gateway, loadSession, registry, stored } = setUp();
  gateway.putPushToken.mockRejectedValueOnce(new Error('offline'));
  await registry.registerAllAccounts();
  expect(await registry.hasPendingRegistration()).toBe(true);
  await registry.retryPendingRegistrations();
  expect([entries.length, stored.get(PENDING)]).toEqual([1, []]);

  stored.set(PENDING, [ANN]);
  current.did = BEN;
  expect(await registry.hasPendingRegistration()).toBe(false);
  await registry.retryPendingRegistrations();
  expect(entries).toHaveLength(1);

  loadSession.mockResolvedValueOnce(null);
  expect(await registry.registerAllAccounts()).toMatchObject({ retryable: false });
  expect(stored.get(PENDING)).toEqual([]);
});

test.each([
  { name: 'the network', error: new Error('offline'), retryable: true },
  { name: 'a server in trouble', error: new ServiceError('ERR', '', 503), retryable: true },
  { name: 'a refusal', error: new ServiceError('ERR', '', 400), retryable: false },
])('taking it back: after $name another try helps: $retryable', async ({ error, retryable }) => {
  const { entries, gateway, registry, stored } = setUp(HELD);
  gateway.putPushToken.mockRejectedValueOnce(error);
  expect(await registry.unregisterPushToken(ANN)).toMatchObject({ ok: false, retryable });
  expect(await registry.hasPendingRegistration()).toBe(retryable);
  const ver = NOW / 1000 + 1;
  expect(await registry.unregisterPushToken(ANN)).toMatchObject({ ok: true, ver });
  expect(entries).toEqual([expect.objectContaining({ encToken: new Uint8Array(), ver })]);
  expect(stored.get(PENDING)).toEqual([]);
});

test.each([
  { name: 'was registered', state: { ...HELD, voipToken: 'calls' } },
  { name: 'never was registered', state: null },
])('who $name and left with a clock ahead returns with a newer version', async ({ state }) => {
  const { clock, entries, registry } = setUp(state);
  clock.now += DAY;
  await registry.unregisterPushToken(ANN);
  expect(await registry.registeredWithVoip(ANN)).toBe(false);
  clock.now -= DAY;
  await registry.registerAllAccounts();
  const ver = (NOW + DAY) / 1000;
  expect(entries).toMatchObject([{ ver }, { encToken: { length: 89 }, ver: ver + 1 }]);
});

test('an identity that could not leave registers again, as the store may have forgotten it', async () => {
  const { entries, gateway, registry } = setUp(HELD);
  gateway.putPushToken.mockRejectedValueOnce(new Error('no answer'));
  await registry.unregisterPushToken(ANN);
  await registry.retryPendingRegistrations();
  expect(entries).toMatchObject([{ encToken: { length: 89 }, ver: NOW / 1000 + 1 }]);
});

test('after a lost answer the next attempt has a new version, as some stores take none twice', async () => {
  const { clock, gateway, registry } = setUp({ ...HELD, token: 'old' });
  gateway.putPushToken.mockRejectedValueOnce(new Error('no answer'));
  await registry.registerAllAccounts();
  clock.now += 1000;
  await registry.retryPendingRegistrations();
  const versions = gateway.putPushToken.mock.calls.map(([, { ver }]) => ver);
  expect(versions).toEqual([NOW / 1000, NOW / 1000 + 1]);
});
