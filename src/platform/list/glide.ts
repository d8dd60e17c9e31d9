/** In which most of the way is covered. */
const GLIDE_MS = 60;
/** In pages. Whatever lies further away is reached by a leap and the rest of the way. */
const LEAP = 1.5;
/** Rows that change their height whenever they are drawn could move the goal to and fro for ever. */
const MOST_FRAMES = 200;

interface Scrolling {
  /** Of the page. */
  height(): number;
  offset(): number;
  /** How far it can be scrolled. */
  end(): number;
  scrollTo(offset: number): void;
}

/** Scrolls in a movement that ends gently. Its goal may still move, as rows are measured. */
export function createGlide({ height, offset, end, scrollTo }: Scrolling) {
  let frame = 0;
  const stop = () => cancelAnimationFrame(frame);

  function start(goalNow: () => number): void {
    stop();
    let before = performance.now();
    let frames = 0;
    const way = () => Math.max(0, Math.min(goalNow(), end())) - offset();

    function step(now: number): void {
      const leap = Math.abs(way()) - LEAP * height();
      if (leap > 0) scrollTo(offset() + Math.sign(way()) * leap);
      const rest = way();
      // Browsers drop what is less than a pixel.
      const move = Math.max(1, Math.abs(rest) * (1 - Math.exp((before - now) / GLIDE_MS)));
      before = now;
      frames += 1;
      const isThere = Math.abs(rest) <= move || frames === MOST_FRAMES;
      scrollTo(offset() + (isThere ? rest : Math.sign(rest) * move));
      if (!isThere) frame = requestAnimationFrame(step);
    }
    frame = requestAnimationFrame(step);
  }

  return { start, stop };
}
