import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createListeners } from '@/lib/listeners';
import { holdWhile } from './hold-while';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('a task is held until its reason is gone, or for the longest time', async () => {
  let isRinging = true;
  const changes = createListeners<[]>('');
  const end = vi.fn();
  const hold = (ms: number) => void holdWhile(() => isRinging, ms, [changes.add]).then(end);
  hold(1000);
  changes.tell();
  await vi.advanceTimersByTimeAsync(999);
  expect(end).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1);
  expect(end).toHaveBeenCalledTimes(1);

  hold(1000);
  isRinging = false;
  changes.tell();
  await vi.advanceTimersByTimeAsync(0);
  expect(end).toHaveBeenCalledTimes(2);
  hold(1000);
  await vi.advanceTimersByTimeAsync(0);
  expect(end).toHaveBeenCalledTimes(3);
});
