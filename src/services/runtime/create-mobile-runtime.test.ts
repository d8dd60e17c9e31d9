import { expect, test, vi } from 'vitest';
import { createSnapshot } from '@/lib/snapshot';
import type { AppState } from '@/platform/app-state';
import { createMobileRuntime } from './create-mobile-runtime';

const ANN = 'did:zq:ann';

function setUp() {
  vi.useFakeTimers();
  const did = createSnapshot('');
  const epoch = createSnapshot(0);
  const screen = createSnapshot<AppState>('active');
  const running: string[] = [];
  const bound: (string | null)[] = [];
  const calls: string[] = [];
  const note = (name: string) => async () => void calls.push(name);
  const online = createSnapshot(false);
  const { startMobileRuntime } = createMobileRuntime({
    signedInDid: did.get,
    subscribeAuth: did.subscribe,
    deviceSessionEpoch: epoch.get,
    subscribeDeviceSessionEpoch: epoch.subscribe,
    startAccountRuntime(who) {
      running.push(who);
      return () => void running.splice(running.indexOf(who), 1);
    },
    bindAccount: (who) => void bound.push(who),
    rebindDevice: (who) => void bound.push(`${who} again`),
    appState: {
      get current() {
        return screen.get();
      },
      subscribe: (listener) => screen.subscribe(() => listener(screen.get())),
    },
    presence: {
      start: () => online.set(true),
      stop: () => online.set(false),
    },
    reconnect: note('reconnect'),
    syncOffline: note('sync'),
    refreshRealtimeIfLost: note('refresh'),
    onAppForeground: () => void calls.push('read'),
    watchReturn: () => () => {},
    flushOutbox: note('outbox'),
    refreshWalletCreationChain: note('chain'),
    hydrateMyProfileFromServer: note('profile'),
    refreshContactsFromStore: note('contacts'),
  });
  return { did, epoch, screen, running, bound, calls, isOnline: online.get, startMobileRuntime };
}

test('one identity runs at a time, and begins anew when its keys change', () => {
  const { did, epoch, running, bound, isOnline, startMobileRuntime } = setUp();
  const end = startMobileRuntime();
  expect([running, isOnline()]).toEqual([[''], false]);
  did.set(ANN);
  epoch.set(1);
  expect([running, isOnline()]).toEqual([[ANN], true]);
  expect(bound).toEqual([null, ANN, `${ANN} again`]);
  end();
  did.set('');
  expect([running, isOnline()]).toEqual([[], false]);
});

test.each([
  { away: 20_000, messaging: ['sync', 'refresh'] },
  { away: 20_001, messaging: ['reconnect', 'sync'] },
])('back after $away ms: $messaging', async ({ away, messaging }) => {
  const { did, screen, calls, isOnline, startMobileRuntime } = setUp();
  did.set(ANN);
  startMobileRuntime();
  screen.set('background');
  vi.advanceTimersByTime(away / 2);
  screen.set('inactive');
  vi.advanceTimersByTime(away / 2);
  expect([calls, isOnline()]).toEqual([[], false]);
  screen.set('active');
  await vi.advanceTimersByTimeAsync(0);
  expect(calls.toSorted()).toEqual(
    ['read', 'chain', 'profile', 'contacts', ...messaging].toSorted(),
  );
  expect(isOnline()).toBe(true);
});
