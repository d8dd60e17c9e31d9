/** In which most of the way is covered. */
const GLIDE_MS = 60;
/** In pages. Whatever lies further away is reached by a leap and the rest of the way. */
const LEAP = 1.5;

interface Scrolling {
  /** Of the page. */
  height(): number;
  offset(): number;
  /** How far it can be scrolled. */
  end(): number;
  scrollTo(offset: number): void;
}

/**
 * Scrolls in a movement that ends gently. Its goal may still move, as rows are measured, but how far
 * away the page is depends on the time alone: rows that change whenever they are drawn, as a long text
 * does that folds, would otherwise lead it to and fro for ever.
 */
export function createGlide({ height, offset, end, scrollTo }: Scrolling) {
  let frame = 0;
  let place: (() => number) | undefined;

  function stop(): void {
    cancelAnimationFrame(frame);
    place = undefined;
  }

  function start(goalNow: () => number): void {
    stop();
    const goal = () => Math.max(0, Math.min(goalNow(), end()));
    const leap = LEAP * height();
    const way = Math.max(-leap, Math.min(goal() - offset(), leap));
    const began = performance.now();
    let rest = way;
    const placeNow = () => goal() - rest;
    place = placeNow;

    function step(now: number): void {
      // One frame more, in which the rows at the goal have been measured.
      const isThere = Math.abs(rest) < 1;
      // A frame may count from before the press.
      rest = isThere ? 0 : way * Math.exp(Math.min(0, began - now) / GLIDE_MS);
      scrollTo(placeNow());
      if (isThere) stop();
      else frame = requestAnimationFrame(step);
    }
    frame = requestAnimationFrame(step);
  }

  return {
    start,
    stop,
    /** Where the page belongs by now; undefined when it doesn't glide. */
    place: () => place?.(),
  };
}
