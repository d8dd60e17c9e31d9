import { logFailure } from '@/lib/errors';

interface GatedProgress {
  /** Saves how far the gate has come. */
  commit(): Promise<void>;
  /** Makes it take in the same messages again. */
  abort(): void;
}

interface ReceiveWriters {
  /** What became of every message of the batch. */
  journal(): Promise<void>;
  /** The sessions that were moved on. */
  flush(): Promise<void>;
}

/**
 * Saves what a received batch has changed. The journal comes first: once it holds the outcome
 * nothing is lost, and until then nothing else may move on, so that the batch can come again.
 */
export async function commitReceived(
  gated: GatedProgress,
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

/** Lets an account stop receiving between two batches, never within one. */
export function createReceiveBatchLifetime() {
  let isClosed = false;
  let current: Promise<unknown> | undefined;

  return {
    get closed(): boolean {
      return isClosed;
    },

    /** Nothing, and the task never starts, once it is closed. Batches come one at a time. */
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

    /** For good. Resolves when the batch in progress is through. */
    async close(): Promise<void> {
      isClosed = true;
      await current?.catch(() => {});
    },
  };
}
