import { createQueue } from '@/lib/queue';
import { assertTransferActive } from './transfer-cancellation';

/** Of media in pieces, one travels at a time each way: two would only halve the line. */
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
