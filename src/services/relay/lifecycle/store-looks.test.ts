import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { AppState } from '@/platform/app-state';
import { lookIntoStores } from './store-looks';

const MINUTE_MS = 60_000;

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('a page in front looks into the stores, more rarely while nothing is missing', async () => {
  let tell = () => {};
  const appState = {
    current: 'active' as AppState,
    subscribe(listener: (state: AppState) => void) {
      tell = () => listener(appState.current);
      return () => {};
    },
  };
  const syncOffline = vi.fn(async () => 0);
  const looksIn = async (minutes: number) => {
    syncOffline.mockClear();
    await vi.advanceTimersByTimeAsync(minutes * MINUTE_MS);
    return syncOffline.mock.calls.length;
  };
  const end = lookIntoStores({ appState, syncOffline });
  expect([await looksIn(1), await looksIn(1), await looksIn(58)]).toEqual([1, 0, 12]);
  syncOffline.mockResolvedValueOnce(1);
  // The first of these looks finds a message, so that the next one follows after a minute.
  expect(await looksIn(5)).toBe(3);

  appState.current = 'background';
  tell();
  expect(await looksIn(60)).toBe(0);
  appState.current = 'active';
  tell();
  expect(await looksIn(1)).toBe(1);
  end();
  expect(await looksIn(60)).toBe(0);
});
