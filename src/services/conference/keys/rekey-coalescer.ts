import { logFailure } from '@/lib/errors';

/** How long triggers are gathered after the first one, so that one rekey serves them all. */
export const REKEY_COALESCE_MS = 3000;

export interface RekeyCoalescerOptions {
  /** Called for one batch at a time. */
  run(triggers: string[]): Promise<void>;
  windowMs?: number;
  /** Further triggers wait for the next batch. */
  maxBatch?: number;
  onDeferred?(remaining: number, batchSize: number): void;
}

export type RekeyCoalescer = ReturnType<typeof createRekeyCoalescer>;

/** Makes one rekey of many triggers, as when several people join at once. */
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
    // These triggers became due while the last batch was still running.
    if (pending.size > 0 && !timer) flush();
  }

  /** Runs the pending triggers now. Resolves at the end of the batch, and never fails. */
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
    /** Removes the pending triggers. A running batch isn't stopped. */
    reset(): void {
      disarm();
      pending.clear();
    },
  };
}
