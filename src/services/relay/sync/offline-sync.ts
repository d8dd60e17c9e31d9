/** Gives how many messages came in; a negative number when the pass was given up. */
type Work = (isCurrent: () => boolean) => Promise<number>;

interface Pass {
  result: Promise<number>;
  settle(result: number | Promise<number>): void;
}

const REFUSED = -1;

export type OfflineSync = ReturnType<typeof createOfflineSync>;

/** Runs one pass at a time. Whoever asks meanwhile shares the one that follows. */
export function createOfflineSync(work: Work) {
  let active: Pass | undefined;
  let queued: Pass | undefined;

  function start(pass: Pass): Promise<number> {
    active = pass;
    const isCurrent = () => active === pass;
    // Not at once: callers are in the middle of something.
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

    /** -1 while a pass runs, unless the caller wants one `afterCurrent`, which counts for both. */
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

    /** What still runs goes on, but counts for nothing. */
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
  // Those who wait hear of a failure; there may be nobody.
  result.catch(() => {});
  return { result, settle };
}
