import { expect, test, vi } from 'vitest';
import { NOBODY } from '@/lib/received-values';
import { createSnapshot } from '@/lib/snapshot';
import type { AppState } from '@/platform/app-state';
import { didNamed } from '../../../test/did-named';
import { createMobileRuntime } from './create-mobile-runtime';
import type { Returned } from './watch-return';

const ANN = didNamed('ann');
/** Everything that is refreshed when the user returns to the app. */
const REFRESHED = ['chain', 'profile', 'contacts', 'preferences', 'settings'];

function setUp() {
  vi.useFakeTimers();
  const did = createSnapshot(NOBODY);
  const epoch = createSnapshot(0);
  const screen = createSnapshot<AppState>('active');
  const running: string[] = [];
  const bound: (string | null)[] = [];
  const calls: string[] = [];
  const note = (name: string) => async () => void calls.push(name);
  const online = createSnapshot(false);
  const returned = createSnapshot<Returned>('foreground');
  const messaging = {
    startedAt: null as number | null,
    ...{ isInCall: false, hasUnread: false, hasPushService: true },
  };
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
    attention: {
      isHere: () => screen.get() === 'active',
      onReturn: (listener) => screen.subscribe(() => screen.get() === 'active' && listener()),
    },
    presence: {
      start: () => online.set(true),
      stop: () => online.set(false),
    },
    messagingStartedAt: () => messaging.startedAt,
    isInCall: () => messaging.isInCall,
    reconnect: note('reconnect'),
    syncOffline: note('sync'),
    refreshRealtimeIfLost: (why) => note(`refresh: ${why}`)(),
    isRealtimeNeeded: () => !messaging.hasPushService || screen.get() === 'active',
    onAppForeground: () => void calls.push('read'),
    watchReturn: (listener) => returned.subscribe(() => listener(returned.get())),
    flushOutbox: note('outbox'),
    refreshWalletCreationChain: note('chain'),
    hydrateMyProfileFromServer: note('profile'),
    refreshContactsFromStore: note('contacts'),
    refreshAccountConvPrefs: note('preferences'),
    refreshAccountPrefs: note('settings'),
    hasUnread: () => messaging.hasUnread,
  });
  const isOnline = online.get;
  const state = { did, epoch, screen, returned, running, bound, calls, messaging };
  return { ...state, isOnline, startMobileRuntime };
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
  did.set(NOBODY);
  expect([running, isOnline()]).toEqual([[], false]);
});

test.each([
  { away: 20_000, messaging: ['sync', 'refresh: foreground'] },
  { away: 20_001, messaging: ['reconnect', 'read', 'sync'] },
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
  expect(calls.toSorted()).toEqual(['read', ...REFRESHED, ...messaging].toSorted());
  expect(isOnline()).toBe(true);
});

test('a phone that has a network again sends what waits, and listens when it is looked at', () => {
  const { did, screen, returned, calls, startMobileRuntime } = setUp();
  did.set(ANN);
  startMobileRuntime();
  returned.set('network');
  expect(calls.splice(0)).toEqual(['outbox', 'contacts', 'refresh: network']);
  screen.set('background');
  returned.set('foreground');
  returned.set('network');
  expect(calls.splice(0)).toEqual(['outbox', 'outbox', 'contacts']);
  screen.set('active');
  expect(calls).toContain('refresh: network');
});

test('an iPhone that shows its notifications above the app costs nothing', async () => {
  const { did, screen, calls, startMobileRuntime } = setUp();
  did.set(ANN);
  startMobileRuntime();
  screen.set('inactive');
  vi.advanceTimersByTime(30_000);
  screen.set('active');
  await vi.advanceTimersByTimeAsync(0);
  expect(calls).toEqual(['read']);
});

test('an open app learns what was read elsewhere, as long as it shows a count', () => {
  const { did, screen, calls, messaging, startMobileRuntime } = setUp();
  did.set(ANN);
  const end = startMobileRuntime();
  vi.advanceTimersByTime(120_000);
  expect(calls).toEqual([]);
  messaging.hasUnread = true;
  vi.advanceTimersByTime(60_000);
  expect(calls).toEqual(['preferences']);
  screen.set('background');
  vi.advanceTimersByTime(120_000);
  expect(calls.splice(0)).toEqual(['preferences']);
  // No push wakes a browser, so even its hidden page has to ask what was read elsewhere.
  messaging.hasPushService = false;
  vi.advanceTimersByTime(60_000);
  end();
  vi.advanceTimersByTime(60_000);
  expect(calls).toEqual(['preferences']);
});

test.each([
  { name: 'long ago', agoMs: 20_001, expected: [...REFRESHED, 'reconnect', 'read', 'sync'] },
  { name: 'just now', agoMs: 1000, expected: [...REFRESHED, 'sync', 'refresh: foreground'] },
  { name: 'for a call that was just answered', agoMs: 20_001, isInCall: true, expected: [] },
])('a screen opens where a push started messaging $name: $expected', async (row) => {
  const { did, messaging, calls, startMobileRuntime } = setUp();
  did.set(ANN);
  messaging.startedAt = Date.now() - row.agoMs;
  messaging.isInCall = row.isInCall ?? false;
  startMobileRuntime();
  await vi.advanceTimersByTimeAsync(0);
  expect(calls.toSorted()).toEqual(row.expected.toSorted());
});
