import { vi } from 'vitest';

/**
 * For tests that count warnings: on a busy machine the queue would add its own about slow tasks.
 */
export function stopQueueClock(): void {
  vi.spyOn(performance, 'now').mockReturnValue(0);
}
