import { logFailure } from '@/lib/errors';
import type { GatedBatch } from './gate/inbound-gate';

interface ReceiveWriters {
  /** Writes the messages into the journal, also those that couldn't be decrypted. */
  journal(): Promise<void>;
  /** Saves the sessions that have changed. */
  flush(): Promise<void>;
}

/**
 * Saves what a received batch has changed. The journal must be written first. If that fails,
 * nothing else may be saved, so that the same batch can come again. Once it is written, no message
 * can be lost.
 */
export async function commitReceived(
  gated: Pick<GatedBatch, 'commit' | 'abort'>,
  { journal, flush }: ReceiveWriters,
): Promise<'committed' | 'aborted'> {
  try {
    await journal();
  } catch (error) {
    gated.abort();
    logFailure('[receive-commit] 记账失败,整批作废(下次重拉):')(error);
    return 'aborted';
  }
  await flush().catch(logFailure('[receive-commit] 会话落盘失败(结局已在账上,不影响):'));
  await gated
    .commit()
    .catch(logFailure('[receive-commit] 闸门进度落盘失败(结局已在账上,重拉按 id 去重):'));
  return 'committed';
}

export type ReceiveBatchLifetime = ReturnType<typeof createReceiveBatchLifetime>;

/** Stops receiving for an account between two batches, but never during one. */
export function createReceiveBatchLifetime() {
  let isClosed = false;
  let current: Promise<unknown> | undefined;

  return {
    get closed(): boolean {
      return isClosed;
    },

    /**
     * Runs the task, or returns undefined if receiving was stopped. The caller must hold the
     * session lock, because only one task may run at a time.
     */
    async run<T>(task: () => Promise<T>): Promise<T | undefined> {
      if (isClosed) return undefined;
      const run = task();
      current = run;
      try {
        return await run;
      } finally {
        current = undefined;
      }
    },

    /** Stops receiving for good. Resolves when the current batch is finished. */
    async close(): Promise<void> {
      isClosed = true;
      await current?.catch(() => {});
    },
  };
}
