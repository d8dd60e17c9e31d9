import { expect, test, vi } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { createSnapshot } from '@/lib/snapshot';
import type { GroupIdentity } from '@/services/crypto';
import { x25519KeyPair } from '@/services/crypto/primitives';
import { genGk } from '@/services/crypto/social-crypto';
import { createPrivacyPushBind } from './create-privacy-push-bind';
import { createDeviceTags } from './device-tag';
import type { PushBind } from './push-gateway';

const ANN = canonicalDid('a'.repeat(32));
const [WALKS, MASKS] = ['1'.repeat(32), '2'.repeat(32)] as const;
const DAY = 24 * 60 * 60_000;
const [OWN_KEYS, PUSH_KEY] = [genGk(), x25519KeyPair().publicKey];
const settled = () => new Promise((resolve) => setImmediate(resolve));

function setUp(stored = new Map<string, unknown>()) {
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockReturnValue();
  const kvGet = async (key: string) => stored.get(key);
  const kvSet = async (key: string, value: unknown) => void stored.set(key, value);
  const groups = createSnapshot<readonly string[]>([WALKS]);
  const registered = createSnapshot(0);
  const returned = createSnapshot(0);
  const binds: PushBind[] = [];
  const clock = { now: 1_700_000_000_000 };
  const acquired = { token: 'token' };
  const deviceIdOf = vi.fn(async () => 'd'.repeat(32));
  const { devTagFor } = createDeviceTags({ kvGet, kvSet });
  const getGk = vi.fn(async (): Promise<GroupIdentity | null> => OWN_KEYS);
  const homeHintOf = vi.fn(async (): Promise<string | undefined> => 'shard');
  const service = createPrivacyPushBind({
    groups: { privateGroupIds: groups.get, subscribe: groups.subscribe },
    isCurrent: () => true,
    watchReturn: returned.subscribe,
    subscribeRegistration: registered.subscribe,
    ...{ getGk, devTagFor, homeHintOf, kvGet, kvSet },
    acquireToken: async () => acquired,
    gateway: {
      getPushKey: async () => ({ keyId: 1, pubkey: PUSH_KEY, notAfter: 0 }),
      putPushBind: async (bind) => void binds.push(bind),
    },
    deviceIdOf,
    now: () => clock.now,
  });
  return {
    ...service,
    acquired,
    binds,
    clock,
    deviceIdOf,
    devTagFor,
    getGk,
    groups,
    homeHintOf,
    registered,
    returned,
    stored,
  };
}

test('a binding is renewed three days before its end, and for another token, member or device', async () => {
  const { acquired, binds, clock, deviceIdOf, getGk, registerPrivacyBind } = setUp();
  const again = () => registerPrivacyBind(ANN, WALKS);
  const [ver, began] = [clock.now / 1000, clock.now];
  expect(await again()).toEqual({ ok: true, skipped: false, ver });
  clock.now = began + 27 * DAY;
  expect(await again()).toEqual({ ok: true, skipped: true, ver });
  clock.now += 1;
  const next = Math.floor(clock.now / 1000);
  expect(await again()).toEqual({ ok: true, skipped: false, ver: next });
  acquired.token = 'new';
  expect(await again()).toEqual({ ok: true, skipped: false, ver: next + 1 });
  getGk.mockResolvedValueOnce(genGk());
  expect(await again()).toEqual({ ok: true, skipped: false, ver: next + 2 });
  // The server must not learn from the tags that two members of the group use the same phone.
  const tags = binds.map(({ devTag }) => `${devTag}`);
  expect([new Set(tags).size, tags.indexOf(`${tags[3]}`)]).toEqual([2, 3]);
  deviceIdOf.mockResolvedValue('e'.repeat(32));
  expect(await again()).toEqual({ ok: true, skipped: false, ver: next + 3 });
});

test('without keys of the group or a way to the own store nobody is asked', async () => {
  const { binds, getGk, homeHintOf, registerPrivacyBind, stored } = setUp();
  getGk.mockResolvedValueOnce(null);
  expect(await registerPrivacyBind(ANN, WALKS)).toMatchObject({ ok: false, retryable: false });
  expect(stored.size).toBe(0);
  homeHintOf.mockResolvedValueOnce('');
  expect(await registerPrivacyBind(ANN, WALKS)).toMatchObject({ ok: false, retryable: true });
  expect(binds).toEqual([]);
});

test('groups that come later, or anew, are bound too, and all of them when the token changes', async () => {
  const { acquired, binds, followPrivateGroups, groups, registered, ...rest } = setUp();
  rest.homeHintOf.mockRejectedValueOnce(new Error('offline'));
  const end = followPrivateGroups(ANN);
  groups.set([WALKS, MASKS]);
  await settled();
  expect(binds.map(({ groupId }) => groupId)).toEqual([MASKS]);
  rest.returned.set(1);
  await settled();
  expect(binds.map(({ groupId }) => groupId)).toEqual([MASKS, WALKS]);
  acquired.token = 'new';
  registered.set(1);
  await settled();
  expect(binds).toHaveLength(4);
  groups.set([WALKS]);
  await settled();
  rest.getGk.mockResolvedValue(genGk());
  groups.set([WALKS, MASKS]);
  await settled();
  expect(binds.slice(4).map(({ groupId }) => groupId)).toEqual([MASKS]);
  end();
  groups.set(['3'.repeat(32)]);
  await settled();
  expect(binds).toHaveLength(5);
});

test('an app that runs for months renews each binding in time, and asks nobody before', async () => {
  const lastTime = setUp();
  await lastTime.registerPrivacyBind(ANN, WALKS);
  const { binds, clock, followPrivateGroups, homeHintOf, returned } = setUp(lastTime.stored);
  const began = clock.now;
  followPrivateGroups(ANN);
  const asked = [];
  for (const day of [0, 27, 28, 55, 56]) {
    clock.now = began + day * DAY;
    returned.set(day);
    await settled();
    asked.push([day, homeHintOf.mock.calls.length, binds.length]);
  }
  expect(asked).toEqual([
    [0, 1, 0],
    [27, 1, 0],
    [28, 2, 1],
    [55, 2, 1],
    [56, 3, 2],
  ]);
});

test("a group knows a member's phone by one tag, which outlives the process", async () => {
  const stored = new Map<string, unknown>();
  vi.spyOn(console, 'log').mockReturnValue();
  const start = () =>
    createDeviceTags({
      kvGet: async (key) => stored.get(key),
      kvSet: async (key, value) => void stored.set(key, value),
    });
  const { devTagFor } = start();
  const [ann, ben] = [new Uint8Array(32).fill(1), new Uint8Array(32).fill(2)];
  const [first, second] = await Promise.all([devTagFor('cd', ann), devTagFor('CD', ann)]);
  expect(first).toHaveLength(16);
  expect(second).toEqual(first);
  expect(await start().devTagFor('cd', ann)).toEqual(first);
  expect(await devTagFor('cd', ben)).not.toEqual(first);
});
