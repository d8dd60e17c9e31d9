import { createQueue } from '@/lib/queue';
import { assertTransferActive } from './transfer-cancellation';

/** Of all media in pieces, one travels at a time: two would only halve the line, and double the disk. */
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
