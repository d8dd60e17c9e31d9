/**
 * Shares running tasks. If a task with the same key is already running, the caller gets its result
 * instead of starting another.
 */
export function createSharedRuns<T>() {
  const runs = new Map<string, Promise<T>>();

  return {
    /** The running task for the key. */
    get: (key: string): Promise<T> | undefined => runs.get(key),

    run(key: string, task: () => Promise<T>): Promise<T> {
      const running = runs.get(key);
      if (running) return running;

      const run = task();
      runs.set(key, run);
      const end = () => {
        // A newer task may have replaced this one.
        if (runs.get(key) === run) runs.delete(key);
      };
      run.then(end, end);
      return run;
    },

    /** The next `run` starts a new task. Callers of the old one still get its result. */
    forget: (key: string): void => void runs.delete(key),
    forgetAll: (): void => runs.clear(),
  };
}
