import { createKeyedQueue } from './keyed-queue';
import { createSharedRuns } from './shared-runs';

/**
 * Shares tasks that must begin after the call. If a task with the same key is already running, it
 * may have missed what has just changed. So one more follows it, for all who have called meanwhile.
 */
export function createFreshRuns<T>() {
  const waiting = createSharedRuns<T>();
  const inTurn = createKeyedQueue();

  return (key: string, task: () => Promise<T>): Promise<T> =>
    waiting.run(key, () =>
      inTurn(key, () => {
        waiting.forget(key);
        return task();
      }),
    );
}
