import { createListeners } from '@/lib/listeners';
import { LISTENER_FAILED, reasonTag, type WakuLog } from './waku-log';

/**
 * Remembers whether subscriptions deliver messages. A new connection starts with the state of the
 * last one.
 */
export function createFilterHealth({ logNoise }: Pick<WakuLog, 'logNoise'>) {
  const health = createListeners<[isHealthy: boolean]>(LISTENER_FAILED);
  let isHealthy = true;

  return {
    /** Notes whether subscriptions deliver messages. Returns whether that has changed. */
    set(next: boolean, why: string): boolean {
      if (next === isHealthy) return false;
      isHealthy = next;
      logNoise('filter-health', next ? 'info' : 'warn', 'waku filter health', {
        healthy: next,
        why: reasonTag(why),
      });
      const meaning = next ? '恢复(能收实时)' : '失效(订不上,退回定时补拉)';
      console.warn(`[waku-native] filter 健康态 → ${meaning} · ${why}`);
      health.tell(next);
      return true;
    },

    /** Calls the listener at once and on every change. Returns the function that unsubscribes. */
    watch(listener: (isHealthy: boolean) => void): () => void {
      const end = health.add(listener);
      listener(isHealthy);
      return end;
    },
  };
}
