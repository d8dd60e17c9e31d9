const MOST_HEIGHT = 260;

interface Sides {
  width: number;
  height: number;
}

/**
 * The size at which a picture fits into a message bubble. `w` and `h` are what the sender claims.
 * If they are invalid, or so extreme that nothing could be seen, the size is `maxWidth` by
 * `fallbackHeight`.
 */
export function mediaPreviewSize(
  w: number | undefined,
  h: number | undefined,
  maxWidth: number,
  fallbackHeight: number,
): Sides {
  const fallback = { width: maxWidth, height: fallbackHeight };
  if (!isSide(w) || !isSide(h)) return fallback;
  const scale = Math.min(maxWidth / w, MOST_HEIGHT / h);
  const size = { width: w * scale, height: h * scale };
  const isVisible = Math.min(size.width, size.height) >= 1;
  return isVisible && isSide(size.width) && isSide(size.height) ? size : fallback;
}

const isSide = (value: number | undefined): value is number =>
  value !== undefined && Number.isFinite(value) && value > 0;
