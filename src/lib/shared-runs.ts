/** Whoever asks for what is already under way joins in, so that it is done once. */
export function createSharedRuns<T>() {
  const runs = new Map<string, Promise<T>>();

  return {
    /** What is under way for the key. */
    get: (key: string): Promise<T> | undefined => runs.get(key),

    run(key: string, task: () => Promise<T>): Promise<T> {
      const running = runs.get(key);
      if (running) return running;

      const run = task();
      runs.set(key, run);
      const end = () => {
        // Another may have taken its place.
        if (runs.get(key) === run) runs.delete(key);
      };
      run.then(end, end);
      return run;
    },

    /** From now on nobody joins; those who have done so still get their answer. */
    forget: (key: string): void => void runs.delete(key),
    forgetAll: (): void => runs.clear(),
  };
}
