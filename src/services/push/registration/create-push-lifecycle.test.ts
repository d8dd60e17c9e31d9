import { expect, test, vi } from 'vitest';
import { canonicalDid, type Did } from '@/lib/did';
import { createSnapshot } from '@/lib/snapshot';
import type { AppState } from '@/platform/app-state';
import { createPushLifecycle } from './create-push-lifecycle';
import type { RegistrationResult } from './registration-result';

const ANN = canonicalDid('a'.repeat(32));
const BEN = canonicalDid('b'.repeat(32));
const OWED = 'push.token.unbind.pending.v1';
const MINUTE = 60_000;

function setUp() {
  vi.useFakeTimers();
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockReturnValue();
  const stored = new Map<string, unknown>();
  const current = { did: null as Did | null };
  const registry = {
    isCurrent: (did: Did) => did === current.did,
    registerAllAccounts: vi.fn(async () => null),
    retryPendingRegistrations: vi.fn(async () => null),
    onPushTokenRefreshed: vi.fn(async () => null),
    unregisterPushToken: vi.fn(
      async (_: Did): Promise<RegistrationResult> => ({ ok: true, skipped: false, ver: 1 }),
    ),
    hasPendingRegistration: vi.fn(async () => true),
    acquireToken: vi.fn(async () => ({ token: 'token', channelId: 'fcm', platform: 'android' })),
  };
  const setPushAccountContext = vi.fn();
  const subscribeTokenRefresh = vi.fn(async (_: () => void): Promise<(() => void) | null> => null);
  const lifecycle = createPushLifecycle({
    ...{ registry, setPushAccountContext, subscribeTokenRefresh },
    currentIdentity: () => current.did,
    kvGet: async (key) => stored.get(key),
    kvSet: async (key, value) => void stored.set(key, value),
    now: Date.now,
  });
  return { current, lifecycle, registry, setPushAccountContext, stored, subscribeTokenRefresh };
}

test.each<[outcome: string, result: RegistrationResult | Error, owed: Did[]]>([
  ['done', { ok: true, skipped: false, ver: 1 }, [BEN]],
  ['retry', { ok: false, reason: 'offline', retryable: true }, [BEN, ANN]],
  ['done', { ok: false, reason: 'no session', retryable: false }, [BEN]],
  ['retry', new Error('no storage'), [BEN, ANN]],
])('taking pushes back ends as "%s" after %o', async (outcome, result, owed) => {
  const { lifecycle, registry, stored } = setUp();
  stored.set(OWED, [ANN, BEN]);
  if (result instanceof Error) registry.unregisterPushToken.mockRejectedValueOnce(result);
  else registry.unregisterPushToken.mockResolvedValueOnce(result);
  expect(await lifecycle.unbindPushAccount(ANN)).toBe(outcome);
  expect(stored.get(OWED)).toEqual(owed);
});

test('whoever signs in is registered, after what earlier identities owe', async () => {
  const { current, lifecycle, registry, setPushAccountContext, stored } = setUp();
  stored.set(OWED, [ANN, BEN]);
  current.did = ANN;
  await lifecycle.bindPushAccount(ANN);
  expect(registry.unregisterPushToken.mock.calls).toEqual([[BEN]]);
  expect(stored.get(OWED)).toEqual([]);
  expect(registry.registerAllAccounts).toHaveBeenCalledOnce();
  await lifecycle.bindPushAccount(null);
  expect(setPushAccountContext).toHaveBeenLastCalledWith(null, false);
  expect(registry.registerAllAccounts).toHaveBeenCalledOnce();
});

test('a new token is registered, as soon as there is a service that gives one', async () => {
  const { lifecycle, registry, subscribeTokenRefresh } = setUp();
  await lifecycle.bindPushAccount(ANN);
  let refresh = () => {};
  subscribeTokenRefresh.mockImplementation(async (listener) => {
    refresh = listener;
    return () => {};
  });
  await Promise.all([lifecycle.bindPushAccount(ANN), lifecycle.bindPushAccount(ANN)]);
  await lifecycle.bindPushAccount(BEN);
  expect(subscribeTokenRefresh).toHaveBeenCalledTimes(2);
  refresh();
  expect(registry.onPushTokenRefreshed).toHaveBeenCalledOnce();
});

test('back in front the app tries again, at most every five minutes', async () => {
  const { lifecycle, registry } = setUp();
  const state = createSnapshot<AppState>('active');
  const end = lifecycle.watchForegroundPushRetry({
    get current() {
      return state.get();
    },
    subscribe: (listener) => state.subscribe(() => listener(state.get())),
  });
  const comeBack = async (stayMs = 15_000) => {
    state.set('active');
    await vi.advanceTimersByTimeAsync(stayMs);
    state.set('background');
    return registry.retryPendingRegistrations.mock.calls.length;
  };
  expect(await comeBack(14_999)).toBe(0);
  expect(await comeBack()).toBe(1);
  await vi.advanceTimersByTimeAsync(4 * MINUTE);
  expect(await comeBack()).toBe(1);
  await vi.advanceTimersByTimeAsync(MINUTE);
  registry.hasPendingRegistration.mockResolvedValueOnce(false);
  expect(await comeBack()).toBe(1);
  expect(await comeBack()).toBe(2);
  await vi.advanceTimersByTimeAsync(5 * MINUTE);
  end();
  expect(await comeBack()).toBe(2);
});
