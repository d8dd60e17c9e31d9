export interface LoadOptions {
  /** If a caller's signal aborts, that caller gets an error at once. */
  signal?: AbortSignal;
  /** Gets the progress of the load, from 0 to 1. It never decreases. */
  onProgress?(progress: number): void;
}

interface Load<T> {
  result: Promise<T>;
  controller: AbortController;
  callers: Set<LoadOptions>;
  progress: number;
}

/**
 * Shares loads between callers. A second caller for the same key gets the running load and its
 * progress. A load is cancelled when its last caller has left.
 */
export function createJoinedLoads<T>(cancelled: () => Error) {
  const loads = new Map<string, Load<T>>();

  function start(key: string, run: (options: Required<LoadOptions>) => Promise<T>): Load<T> {
    const controller = new AbortController();
    const { signal } = controller;
    const onProgress = (progress: number) => {
      if (signal.aborted || loads.get(key) !== load) return;
      load.progress = Math.max(load.progress, progress);
      for (const caller of load.callers) caller.onProgress?.(load.progress);
    };
    // `run` starts a moment later, because its progress needs the entry in `loads`.
    const result = Promise.resolve().then(() => run({ signal, onProgress }));
    const load: Load<T> = { result, controller, callers: new Set(), progress: 0 };
    loads.set(key, load);
    const end = () => {
      // A newer load may have replaced this one.
      if (loads.get(key) === load) loads.delete(key);
    };
    result.then(end, end);
    return load;
  }

  return {
    async load(
      key: string,
      options: LoadOptions,
      run: (options: Required<LoadOptions>) => Promise<T>,
    ): Promise<T> {
      const { signal } = options;
      if (signal?.aborted) throw cancelled();
      const running = loads.get(key);
      const load = running && !running.controller.signal.aborted ? running : start(key, run);
      const caller = { ...options };
      load.callers.add(caller);
      options.onProgress?.(load.progress);

      let leave = () => {};
      const left = new Promise<never>((_, reject) => {
        leave = () => reject(cancelled());
      });
      signal?.addEventListener('abort', leave, { once: true });
      try {
        return await Promise.race([left, load.result]);
      } finally {
        signal?.removeEventListener('abort', leave);
        load.callers.delete(caller);
        if (signal?.aborted && load.callers.size === 0) load.controller.abort();
      }
    },
  };
}
