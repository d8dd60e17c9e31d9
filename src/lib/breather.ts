import { nextTurn } from '@/platform/next-turn';

/**
 * How long work may hold the thread without a break. Handling an incoming message needs the thread
 * several times, and may have to wait this long each time.
 */
const SLICE_MS = 1;

/**
 * Keeps long work from blocking the thread. Await the returned function between small steps: if the
 * steps have held the thread for a while, it lets other work run first. Otherwise it costs nothing.
 */
export function createBreather({ now = () => performance.now(), pause = nextTurn } = {}) {
  /**
   * The current stretch of work without a break: when it began, and a promise that resolves after
   * the next break. All tasks share it. `undefined` while no task works.
   */
  let slice: { start: number; over: Promise<void> } | undefined;

  function currentSlice() {
    slice ??= {
      start: now(),
      over: pause().then(() => {
        slice = undefined;
      }),
    };
    return slice;
  }

  return async (): Promise<void> => {
    const { start, over } = currentSlice();
    if (now() - start < SLICE_MS) return;
    await over;
    currentSlice();
  };
}

/**
 * To be awaited between the small steps of background work. All such tasks take their breaks
 * together, so many at once hold the thread no longer than a single one.
 */
export const breathe = createBreather();
