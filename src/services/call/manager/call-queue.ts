import { serverTimeNow } from '@/core/server-clock';
import { createQueue } from '@/lib/queue';

export type CallQueue = ReturnType<typeof createCallQueue>;

interface CallQueuePorts {
  /** Ends the call after one of its tasks has failed. */
  onFailure(label: string, error: unknown): Promise<void>;
}

/** Runs the tasks that change the call one after another. A slow task delays later ones. */
export function createCallQueue({ onFailure }: CallQueuePorts) {
  const inTurn = createQueue();
  let depth = 0;

  /**
   * Adds a task to the queue. The returned promise never rejects, because `onFailure` handles
   * errors.
   */
  return <T>(label: string, task: () => Promise<T>): Promise<T | undefined> => {
    const queuedAt = serverTimeNow();
    depth += 1;
    return inTurn(async () => {
      const startedAt = serverTimeNow();
      const depthAtStart = depth;
      try {
        return await task();
      } catch (error) {
        await onFailure(label, error);
        return undefined;
      } finally {
        depth -= 1;
        const times = { waitMs: startedAt - queuedAt, runMs: serverTimeNow() - startedAt };
        console.log(`[call] ${label}`, { ...times, depth: depthAtStart });
      }
    });
  };
}
