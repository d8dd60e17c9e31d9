/** Where the pressed picture stands in the window. */
export interface LightboxOrigin {
  x: number;
  y: number;
  width: number;
  height: number;
}

export const LIGHTBOX = {
  closeDistance: 120,
  /** Points per millisecond. */
  closeSpeed: 0.8,
  /** How far a drag fades the view out and makes it smaller. */
  dragRange: 420,
  minDragScale: 0.6,
  gestureThreshold: 6,
  /** Of an unknown origin: side and margin as shares of the window's width. */
  fallback: { side: 0.82, margin: 0.09 },
} as const;

/** How the large picture, a square as wide as the window, looks while it still covers the origin. */
export function lightboxGeometry(width: number, height: number, origin: LightboxOrigin | null) {
  const top = (height - width) / 2;
  const { side, margin } = LIGHTBOX.fallback;
  const from = origin ?? {
    x: margin * width,
    y: top + margin * width,
    width: side * width,
    height: side * width,
  };
  return {
    top,
    scale: from.width / width,
    shiftX: from.x + from.width / 2 - width / 2,
    shiftY: from.y + from.height / 2 - (top + width / 2),
    radius: Math.min(from.width, from.height) / 2,
  };
}
