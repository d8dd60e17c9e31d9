/** After this time, a list that scrolls to its goal has about a third of the way left. */
const GLIDE_MS = 60;
/**
 * In page heights. If the list has to scroll further than this, it first jumps to this distance
 * from the goal.
 */
const LEAP = 1.5;

interface Scrolling {
  /** The height of the list's visible part. */
  height(): number;
  offset(): number;
  /** The largest possible scroll offset. */
  end(): number;
  scrollTo(offset: number): void;
}

/**
 * Scrolls in a movement that slows down at its end. The goal may still move, because rows are
 * measured on the way. The remaining distance depends only on the time: otherwise rows whose height
 * changes when they are drawn, such as a folding text, would send the list back and forth for ever.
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
      // After the list has reached its goal, one more frame corrects the position, because the rows
      // there have been measured by then.
      const isThere = Math.abs(rest) < 1;
      // In the first frame, `now` may be earlier than `began`, because `now` is the start of the
      // frame. The distance must not grow then.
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
    /** The offset that the list should have now. `undefined` if it isn't gliding. */
    place: () => place?.(),
  };
}
