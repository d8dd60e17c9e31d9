import { logFailure } from '@/lib/errors';

/**
 * How long the host's device waits after a member has joined or left before it sends new meeting
 * keys, so that further changes need no keys of their own.
 */
export const REKEY_COALESCE_MS = 3000;

export interface RekeyCoalescerOptions {
  /**
   * Sends meeting keys once for all `triggers`: who has joined, left or asked for the keys since it
   * last ran. Never runs twice at the same time.
   */
  run(triggers: string[]): Promise<void>;
  windowMs?: number;
  /**
   * How many members who have joined or left are passed to one call of `run`, at most. The others
   * wait for the next call.
   */
  maxBatch?: number;
  onDeferred?(remaining: number, batchSize: number): void;
}

export type RekeyCoalescer = ReturnType<typeof createRekeyCoalescer>;

/**
 * Makes sure that a meeting gets new keys only once if several people join or leave at about the
 * same time. Has no effect in the app so far, because its meetings keep their first keys.
 */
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
    // More people may have joined or left while keys were being sent. If `timer` has already fired
    // for them, the next keys are sent at once.
    if (pending.size > 0 && !timer) flush();
  }

  /**
   * Sends the meeting's new keys now, without waiting for more people to join or leave. If keys are
   * already being sent, only waits for those. Never fails.
   */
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
    /**
     * Forgets who has joined or left since the last new keys. Keys that are just being sent aren't
     * stopped.
     */
    reset(): void {
      disarm();
      pending.clear();
    },
  };
}
