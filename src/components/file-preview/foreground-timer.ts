import { nowMonotonic } from '@/lib/monotonic-clock';
import { appState } from '@/platform/app-state';

/** A timeout that only counts the time during which the app is in front. */
export function createForegroundTimer(
  onEnd: () => void,
  { now = nowMonotonic, app = appState as Pick<typeof appState, 'current' | 'subscribe'> } = {},
) {
  let remainingMs = 0;
  let startedAt = 0;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let unsubscribe: (() => void) | undefined;

  function run(): void {
    if (app.current !== 'active' || timer !== undefined) return;
    startedAt = now();
    timer = setTimeout(() => {
      stop();
      onEnd();
    }, remainingMs);
  }

  function pause(): void {
    if (timer === undefined) return;
    clearTimeout(timer);
    timer = undefined;
    remainingMs = Math.max(0, remainingMs - (now() - startedAt));
  }

  function stop(): void {
    pause();
    unsubscribe?.();
    unsubscribe = undefined;
  }

  return {
    /** Restarts the timeout with the full time. */
    start(ms: number): void {
      stop();
      remainingMs = ms;
      unsubscribe = app.subscribe((state) => (state === 'active' ? run() : pause()));
      run();
    },
    stop,
  };
}
