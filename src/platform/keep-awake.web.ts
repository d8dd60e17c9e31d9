import { logFailure } from '@/lib/errors';
import type * as Phones from './keep-awake';

export const keepAwake: typeof Phones.keepAwake = (reason) => {
  const end = new AbortController();
  let lock: WakeLockSentinel | undefined;

  /**
   * Requests the lock that keeps the screen on. This has to be repeated when the page is visible
   * again, because browsers drop the lock of a hidden page.
   */
  async function hold(): Promise<void> {
    if (document.hidden) return;
    lock = await navigator.wakeLock?.request('screen');
    if (end.signal.aborted) await lock?.release();
  }
  const holdIfPossible = () => void hold().catch(logFailure(`[${reason}] screen may go dark:`));

  holdIfPossible();
  document.addEventListener('visibilitychange', holdIfPossible, end);
  return () => {
    end.abort();
    void lock?.release();
  };
};
