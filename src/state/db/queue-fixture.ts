import { vi } from 'vitest';

/**
 * Stops the queue's warnings about slow tasks. Tests that count warnings would otherwise fail on a
 * busy machine.
 */
export function stopQueueClock(): void {
  vi.spyOn(performance, 'now').mockReturnValue(0);
}
