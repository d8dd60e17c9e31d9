import { nextTurn } from '@/platform/next-turn';

/** A message that comes in needs the thread several times, and may wait so long each time. */
const SLICE_MS = 1;

/**
 * For long work in small steps. Await it between them: it lets others have the thread whenever the
 * steps have held it for a while, and costs nothing otherwise.
 */
export function createBreather({ now = () => performance.now(), pause = nextTurn } = {}) {
  /** Also ends when the work lets go of the thread by itself. */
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

/** For all that nobody is waiting for: however much of it runs at once, it shares one slice. */
export const breathe = createBreather();
