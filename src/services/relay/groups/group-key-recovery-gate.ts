import { serverTimeNow } from '@/core/server-time';
import { createSharedRuns } from '@/lib/shared-runs';

export type GroupKeyRecoveryGate = ReturnType<typeof createGroupKeyRecoveryGate>;

/**
 * A missing group key is asked for by every message that needs it. This lets one recovery a key run
 * at a time, and the next begin no sooner than `retryIntervalMs` after the last began.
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
      // Not at once: callers are in the middle of something.
      return runs.run(key, () => Promise.resolve().then(recover));
    },

    /** Lets the next one begin at once. */
    clear: (key: string): void => void startedAt.delete(key),

    reset(): void {
      runs.forgetAll();
      startedAt.clear();
    },
  };
}
