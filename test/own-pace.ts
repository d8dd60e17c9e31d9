/**
 * Slows down the page's timers on a busy machine. Otherwise, things that close by themselves would
 * be gone before a test has looked once. Each delay is split into slices, so it counts the turns that
 * the page really gets, but none while `isOnHold` is true.
 *
 * Playwright sends this function to the page as text, so it uses nothing from outside.
 */
export function keepOwnPace(isOnHold = () => false) {
  const SLICE_MS = 50;
  /**
   * Delays longer than this aren't slowed down. No test waits for them, and many slices would keep
   * the page busy.
   */
  const LONGEST_MS = 5000;
  const { setTimeout: later, clearTimeout: forget } = window;
  /**
   * The timer that runs the current slice of each delay. The keys are the handles that the callers
   * got.
   */
  const running = new Map<number, number>();

  window.setTimeout = ((run: TimerHandler, delay = 0, ...values: unknown[]) => {
    if (typeof run === 'string' || delay <= SLICE_MS || delay > LONGEST_MS) {
      return later(run, delay, ...values);
    }
    let left = delay;
    const slice = () => {
      const length = Math.min(left, SLICE_MS);
      return later(() => {
        if (!isOnHold()) left -= length;
        if (left > 0) return running.set(handle, slice());
        running.delete(handle);
        run(...values);
      }, length);
    };
    const handle = slice();
    running.set(handle, handle);
    return handle;
  }) as typeof window.setTimeout;

  window.clearTimeout = ((handle: number) => {
    forget(running.get(handle) ?? handle);
    running.delete(handle);
  }) as typeof window.clearTimeout;
}
