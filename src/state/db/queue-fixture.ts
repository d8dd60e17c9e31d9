import { vi } from 'vitest';

/** For tests that count warnings: the queue adds its own whenever a busy machine holds up a task. */
export function stopQueueClock(): void {
  vi.spyOn(performance, 'now').mockReturnValue(0);
}
