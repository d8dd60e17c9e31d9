import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { AppState } from '@/platform/app-state';
import { lookIntoStores } from './store-looks';

const MINUTE_MS = 60_000;

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test.each([
  { relay: 'is silent', hears: false, looks: { first: [1, 0, 12], afterNews: 3 } },
  { relay: 'delivers', hears: true, looks: { first: [0, 0, 1], afterNews: 1 } },
])('a page in front looks into the stores while the relay $relay', async ({ hears, looks }) => {
  let tell = () => {};
  const appState = {
    current: 'active' as AppState,
    subscribe(listener: (state: AppState) => void) {
      tell = () => listener(appState.current);
      return () => {};
    },
  };
  const [syncNewest, syncOffline] = [vi.fn(async () => 0), vi.fn(async () => 0)];
  const looksIn = async (minutes: number) => {
    syncOffline.mockClear();
    await vi.advanceTimersByTimeAsync(minutes * MINUTE_MS);
    return syncOffline.mock.calls.length;
  };
  const hearsItself = async () => hears;
  const end = lookIntoStores({ appState, hearsItself, syncNewest, syncOffline });
  expect([await looksIn(1), await looksIn(1), await looksIn(58)]).toEqual(looks.first);
  for (const sync of [syncNewest, syncOffline]) sync.mockResolvedValueOnce(1);
  // If the first of these looks finds a message, the next one follows after a minute. A relay that
  // has lost one of a newest chat may have lost others, too.
  expect(await looksIn(5)).toBe(looks.afterNews);

  appState.current = 'background';
  tell();
  expect(await looksIn(60)).toBe(0);
  appState.current = 'active';
  tell();
  expect(await looksIn(1)).toBe(hears ? 0 : 1);
  end();
  expect(await looksIn(60)).toBe(0);
});
