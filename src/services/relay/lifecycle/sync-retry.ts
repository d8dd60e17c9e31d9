import { logFailure } from '@/lib/errors';
import { growingPause } from '@/lib/wait';
import { RETRY_BASE_MS, RETRY_MAX_MS } from '@/services/relay/inbound/protocol-policy';
import { pauseAfterFailure } from '@/services/runtime/watch-return';

/**
 * Syncs again if a sync couldn't fetch the messages of all chats. Those that were sent while this
 * device was offline are only in the stores, and the next regular sync may be hours away.
 */
export function createSyncRetry(sync: () => Promise<unknown>) {
  let failures = 0;
  let next = new AbortController();

  function reset(): void {
    failures = 0;
    next.abort();
  }

  async function syncLater(): Promise<void> {
    next.abort();
    next = new AbortController();
    const { signal } = next;
    await pauseAfterFailure(growingPause(failures, RETRY_BASE_MS, RETRY_MAX_MS), signal);
    if (signal.aborted) return;
    failures += 1;
    await sync();
  }

  return {
    reset,

    /**
     * Call this after each sync. If the messages of some chats couldn't be fetched, another sync
     * follows later.
     */
    noteSync(isComplete: boolean): void {
      if (isComplete) reset();
      else syncLater().catch(logFailure('[relay-service] 补拉失败:'));
    },
  };
}
