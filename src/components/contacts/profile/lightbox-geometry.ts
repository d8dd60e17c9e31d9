/** The place of the pressed picture on the page. */
export interface LightboxOrigin {
  x: number;
  y: number;
  width: number;
  height: number;
}

export const LIGHTBOX = {
  closeDistance: 120,
  /** A drag faster than this closes the picture, in pixels per millisecond. */
  closeSpeed: 0.8,
  /**
   * The length of a drag that makes the picture as small as possible and its background invisible.
   */
  dragRange: 420,
  minDragScale: 0.6,
  gestureThreshold: 6,
  /**
   * The square from which a picture opens if the place of the pressed one is unknown. Its side and
   * margin are shares of the page's width.
   */
  fallback: { side: 0.82, margin: 0.09 },
} as const;

/**
 * The transformation that puts the large picture, a square as wide as the page, exactly over the
 * pressed one. The opening animation starts from there.
 */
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
