import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createForegroundTimer } from './foreground-timer';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

test('counts only the time in front', () => {
  const listeners = new Set<(state: 'active' | 'background') => void>();
  const app = {
    current: 'active' as 'active' | 'background',
    subscribe(listener: (state: 'active' | 'background') => void) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  };
  const become = (state: typeof app.current) => {
    app.current = state;
    for (const listener of listeners) listener(state);
  };
  const onEnd = vi.fn();
  const timer = createForegroundTimer(onEnd, { app: app as never, now: Date.now });
  timer.start(30);
  vi.advanceTimersByTime(20);
  become('background');
  vi.advanceTimersByTime(1000);
  become('active');
  vi.advanceTimersByTime(9);
  expect(onEnd).not.toHaveBeenCalled();
  vi.advanceTimersByTime(1);
  expect(onEnd).toHaveBeenCalledOnce();
  expect(listeners.size).toBe(0);

  timer.start(30);
  timer.stop();
  become('background');
  become('active');
  vi.advanceTimersByTime(1000);
  expect(onEnd).toHaveBeenCalledOnce();
});
