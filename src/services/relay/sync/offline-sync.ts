/**
 * Fetches messages once. Returns how many were new, or a negative number if some may still be
 * missing. Once `isCurrent` returns false, the result is ignored, and the work should stop.
 */
type Work = (isCurrent: () => boolean) => Promise<number>;

interface Pass {
  result: Promise<number>;
  settle(result: number | Promise<number>): void;
}

const REFUSED = -1;

export type OfflineSync = ReturnType<typeof createOfflineSync>;

/** Never starts `work` while it is running, unless `reset` has given up that run. */
export function createOfflineSync(work: Work) {
  let active: Pass | undefined;
  let queued: Pass | undefined;

  function start(pass: Pass): Promise<number> {
    active = pass;
    const isCurrent = () => active === pass;
    // The work starts only when the caller's synchronous code has ended, so that it sees all
    // changes that are made there.
    const result = Promise.resolve().then(() => (isCurrent() ? work(isCurrent) : REFUSED));
    const end = () => {
      if (!isCurrent()) return;
      const next = queued;
      active = undefined;
      queued = undefined;
      pass.settle(result);
      if (next) void start(next);
    };
    result.then(end, end);
    return pass.result;
  }

  return {
    get busy(): boolean {
      return active !== undefined;
    },

    /**
     * Runs the sync. Returns -1 if it is already running. With `afterCurrent`, it runs once more
     * afterwards, and the messages of both runs are counted.
     */
    async run(afterCurrent = false): Promise<number> {
      if (!active) return start(createPass());
      if (!afterCurrent) return REFUSED;
      queued ??= createPass();
      const passes = [active.result, queued.result];
      await Promise.allSettled(passes);
      const counts = await Promise.all(passes);
      return counts.some((count) => count < 0)
        ? REFUSED
        : counts.reduce((sum, count) => sum + count, 0);
    },

    /**
     * Gives up the running sync and the one that was to follow it. Their callers get -1 at once,
     * and later results are ignored.
     */
    reset(): void {
      const abandoned = [active, queued];
      active = undefined;
      queued = undefined;
      for (const pass of abandoned) pass?.settle(REFUSED);
    },
  };
}

function createPass(): Pass {
  let settle: Pass['settle'] = () => {};
  const result = new Promise<number>((resolve) => {
    settle = resolve;
  });
  // Prevents a warning about an unhandled error if nobody waits for the result. Callers that wait
  // still get the error.
  result.catch(() => {});
  return { result, settle };
}
