import { logFailure } from '@/lib/errors';

/** How long triggers are gathered, from the first on. */
export const REKEY_COALESCE_MS = 3000;

export interface RekeyCoalescerOptions {
  /** Never called while an earlier batch runs. */
  run(triggers: string[]): Promise<void>;
  windowMs?: number;
  /** What is more waits for the next window. */
  maxBatch?: number;
  onDeferred?(remaining: number, batchSize: number): void;
}

export type RekeyCoalescer = ReturnType<typeof createRekeyCoalescer>;

/** Makes one rekey out of a burst of people who come and go. */
export function createRekeyCoalescer({
  run,
  windowMs = REKEY_COALESCE_MS,
  maxBatch = Number.POSITIVE_INFINITY,
  onDeferred,
}: RekeyCoalescerOptions) {
  const pending = new Set<string>();
  let timer: ReturnType<typeof setTimeout> | undefined;
  let running: Promise<void> | undefined;

  function disarm(): void {
    clearTimeout(timer);
    timer = undefined;
  }

  function arm(): void {
    timer ??= setTimeout(() => {
      timer = undefined;
      flush();
    }, windowMs);
  }

  async function runBatch(batch: string[]): Promise<void> {
    await run(batch).catch(logFailure(`[rekey-coalesce] 本批执行失败(${batch.length} 个触发):`));
    running = undefined;
    // Their window ended while this batch ran.
    if (pending.size > 0 && !timer) flush();
  }

  /** Gives the batch that runs, and never fails. */
  function flush(): Promise<void> {
    if (running || pending.size === 0) return running ?? Promise.resolve();
    disarm();
    const batch = [...pending].slice(0, maxBatch);
    for (const trigger of batch) pending.delete(trigger);
    if (pending.size > 0) {
      onDeferred?.(pending.size, batch.length);
      arm();
    }
    running = runBatch(batch);
    return running;
  }

  return {
    add(trigger: string): void {
      pending.add(trigger);
      arm();
    },
    pendingCount: (): number => pending.size,
    isRunning: (): boolean => running !== undefined,
    flush,
    /** A batch that runs already goes on. */
    reset(): void {
      disarm();
      pending.clear();
    },
  };
}
