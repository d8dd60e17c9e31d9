// Gestures call these functions for every movement, on phones in the thread that draws. Each
// function is copied there on its own. So it is marked with "worklet", and this file imports
// nothing.

// Lengths are in points from the middle of the viewport. At a zoom of 1 the content fits into the
// viewport. A point p of the content appears at offset + scale * p.

interface Point {
  x: number;
  y: number;
}

interface Size {
  width: number;
  height: number;
}

export interface Zoom {
  scale: number;
  offset: Point;
}

export const MIN_IMAGE_ZOOM = 1;
export const MAX_IMAGE_ZOOM = 4;

export function clampImageZoom(scale: number): number {
  'worklet';
  return Math.min(MAX_IMAGE_ZOOM, Math.max(MIN_IMAGE_ZOOM, scale));
}

/**
 * Limits the offset so that no gap appears beside content that is large enough to fill the
 * viewport. The size of `content` may be in any unit, because only the ratio of its sides matters.
 */
export function clampImageOffset(
  offset: Point,
  scale: number,
  viewport: Size,
  content: Size,
): Point {
  'worklet';
  if (Math.min(content.width, content.height, viewport.width, viewport.height) <= 0) {
    return { x: 0, y: 0 };
  }
  const fit = Math.min(viewport.width / content.width, viewport.height / content.height);
  const maxX = Math.max(0, (content.width * fit * scale - viewport.width) / 2);
  const maxY = Math.max(0, (content.height * fit * scale - viewport.height) / 2);
  return {
    x: maxX === 0 ? 0 : Math.min(maxX, Math.max(-maxX, offset.x)),
    y: maxY === 0 ? 0 : Math.min(maxY, Math.max(-maxY, offset.y)),
  };
}

/** Zooms so that the point between the fingers stays under them, unless an edge prevents it. */
export function zoomImageAtFocal(
  start: Zoom & { focal: Point },
  nextScale: number,
  focal: Point,
  viewport: Size,
  content: Size,
): Zoom {
  'worklet';
  const scale = clampImageZoom(nextScale);
  const ratio = scale / start.scale;
  const offset = {
    x: focal.x - (start.focal.x - start.offset.x) * ratio,
    y: focal.y - (start.focal.y - start.offset.y) * ratio,
  };
  return { scale, offset: clampImageOffset(offset, scale, viewport, content) };
}

/** If the fingers leave at this zoom or less, the picture returns to its normal size. */
export const ZOOM_AT_REST = 1.01;
