import { createQueue } from '@/lib/queue';
import { assertTransferActive } from './transfer-cancellation';

/** Runs transfers one after another. Two at once would only share the same bandwidth. */
export function createTransferScheduler() {
  const inTurn = createQueue();

  return {
    async runMediaTransfer<T>(task: () => Promise<T>, signal?: AbortSignal): Promise<T> {
      assertTransferActive(signal);
      return inTurn(() => {
        assertTransferActive(signal);
        return task();
      });
    },
  };
}
