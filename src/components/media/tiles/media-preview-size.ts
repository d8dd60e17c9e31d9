const MOST_HEIGHT = 260;
/**
 * The least width and height. The button for loading a picture, its size below and the message's
 * time need this much room.
 */
const LEAST_SIDE = 80;

interface Sides {
  width: number;
  height: number;
}

/**
 * The size at which a picture fits into a message bubble. `w` and `h` are what the sender claims.
 * If they are invalid, the size is `maxWidth` by `fallbackHeight`.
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
  const [width, height] = [w * scale, h * scale];
  if (!isSide(width) || !isSide(height)) return fallback;
  return { width: Math.max(LEAST_SIDE, width), height: Math.max(LEAST_SIDE, height) };
}

const isSide = (value: number | undefined): value is number =>
  value !== undefined && Number.isFinite(value) && value > 0;
