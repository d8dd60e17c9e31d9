import { nowMonotonic } from '@/lib/monotonic-clock';

const MAX_WARM_UPS = 8;
const FRESH_MS = 30_000;

interface WarmUp {
  /** Until this time, the connection to the server isn't prepared again. */
  until: number;
  task: Promise<void>;
  stop: AbortController;
}

/**
 * Prepares connections to servers. Preparations with the same key share one attempt, and an attempt
 * that has just succeeded isn't repeated.
 */
export function createWarmUps(now = nowMonotonic) {
  const warmUps = new Map<string, WarmUp>();

  function stop(key: string): void {
    warmUps.get(key)?.stop.abort();
    warmUps.delete(key);
  }

  return {
    /**
     * Runs `attempt`, which prepares a connection and has to stop when its controller aborts. Never
     * fails.
     */
    run(
      key: string,
      attempt: (stop: AbortController) => Promise<unknown>,
      onFailure: (error: unknown) => void,
    ): Promise<void> {
      const known = warmUps.get(key);
      if (known && known.until > now()) return known.task;
      warmUps.delete(key);
      const [oldest] = warmUps.keys();
      if (oldest !== undefined && warmUps.size >= MAX_WARM_UPS) stop(oldest);

      const controller = new AbortController();
      const task = attempt(controller).then(
        () => {
          warmUp.until = now() + FRESH_MS;
        },
        (error) => {
          onFailure(error);
          if (warmUps.get(key) === warmUp) warmUps.delete(key);
        },
      );
      const warmUp: WarmUp = { until: Number.POSITIVE_INFINITY, task, stop: controller };
      warmUps.set(key, warmUp);
      return task;
    },

    /**
     * Forgets all prepared connections. After a change of the network they have to be prepared
     * again.
     */
    invalidate(): void {
      for (const key of [...warmUps.keys()]) stop(key);
    },
  };
}
