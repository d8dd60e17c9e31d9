/** Returns the number of new messages, or a negative number if the pass was given up. */
type Work = (isCurrent: () => boolean) => Promise<number>;

interface Pass {
  result: Promise<number>;
  settle(result: number | Promise<number>): void;
}

const REFUSED = -1;

export type OfflineSync = ReturnType<typeof createOfflineSync>;

/** Runs one pass at a time. All callers during a pass share the next one. */
export function createOfflineSync(work: Work) {
  let active: Pass | undefined;
  let queued: Pass | undefined;

  function start(pass: Pass): Promise<number> {
    active = pass;
    const isCurrent = () => active === pass;
    // The pass starts asynchronously, because callers may be in the middle of a change.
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
     * Returns -1 if a pass is already running. With `afterCurrent`, another pass follows, and the
     * messages of both are counted.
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

    /** Gives up the running pass. It goes on, but its result is ignored. */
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
  // This only avoids an unhandled rejection if nobody waits. Callers that wait still get the error.
  result.catch(() => {});
  return { result, settle };
}
