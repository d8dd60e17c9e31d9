import { serverTimeNow } from '@/core/server-clock';
import { createSharedRuns } from '@/lib/shared-runs';

export type GroupKeyRecoveryGate = ReturnType<typeof createGroupKeyRecoveryGate>;

/**
 * Limits how often a missing group key is asked for, since every message that needs the key wants
 * to ask. For each key, one search runs at a time, and the next starts at least `retryIntervalMs`
 * after the start of the last.
 */
export function createGroupKeyRecoveryGate(
  retryIntervalMs: number,
  now: () => number = serverTimeNow,
) {
  const runs = createSharedRuns<void>();
  const startedAt = new Map<string, number>();

  return {
    run(key: string, recover: () => Promise<void>): Promise<void> {
      const running = runs.get(key);
      if (running) return running;
      const last = startedAt.get(key) ?? Number.NEGATIVE_INFINITY;
      if (now() - last < retryIntervalMs) return Promise.resolve();

      startedAt.set(key, now());
      // Starts the search for the key only when the caller's running code has finished, so callers
      // may still change what the search reads.
      return runs.run(key, () => Promise.resolve().then(recover));
    },

    /** Lets the next search for this group key start without the usual pause. */
    clear: (key: string): void => void startedAt.delete(key),

    reset(): void {
      runs.forgetAll();
      startedAt.clear();
    },
  };
}
