import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createChatCallPrewarm } from './chat-call-prewarm';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

function setUp({ hasObserver = true } = {}) {
  const calls: string[] = [];
  const listeners = new Set<(network: string, isConnected: boolean) => void>();
  const { startChatCallPrewarm } = createChatCallPrewarm({
    loadConnection: async () => ({
      prewarmSfu: () => calls.push('prewarm'),
      invalidateCallPrewarm: () => calls.push('invalidate'),
    }),
    async loadNetwork() {
      if (!hasObserver) throw new TypeError('missing');
      return {
        observeCallNetwork(listener) {
          listeners.add(listener);
          return () => listeners.delete(listener);
        },
      };
    },
  });
  return {
    calls,
    listeners,
    async start() {
      const stop = startChatCallPrewarm();
      await vi.advanceTimersByTimeAsync(0);
      return stop;
    },
    async report(network: string, isConnected = true, thenWait = 300) {
      for (const listener of listeners) listener(network, isConnected);
      await vi.advanceTimersByTimeAsync(thenWait);
    },
  };
}

test('prepares the way once the network stands still, and again in another network', async () => {
  const { calls, start, report } = setUp();
  await start();
  await report('home', true, 100);
  await report('home', true, 299);
  expect(calls).toEqual([]);
  await vi.advanceTimersByTimeAsync(1);
  expect(calls).toEqual(['prewarm']);
  await report('mobile');
  expect(calls).toEqual(['prewarm', 'invalidate', 'prewarm']);
});

test('does nothing without a network, or once the conversation is left', async () => {
  const { calls, listeners, start, report } = setUp();
  const stop = await start();
  await report('home', true, 100);
  await report('home', false);
  await report('home', true, 100);
  stop();
  await vi.advanceTimersByTimeAsync(300);
  expect(calls).toEqual([]);
  expect(listeners.size).toBe(0);

  await start();
  await report('hotel');
  expect(calls).toEqual(['invalidate', 'prewarm']);
});

test('prepares the way also where networks can’t be observed', async () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  const { calls, start } = setUp({ hasObserver: false });
  await start();
  await vi.advanceTimersByTimeAsync(300);
  expect(calls).toEqual(['prewarm']);
  expect(warn).toHaveBeenCalledWith('[call-prewarm] network observer unavailable', 'TypeError');
  warn.mockRestore();
});
