// Gestures call these for every movement, on phones in the thread that draws. That thread gets each
// function by itself, so they import nothing, and say so with "worklet".

// Lengths are points, measured from the middle of the viewport, and content is fitted into it.
// At a zoom, a point p of the content is shown at offset + scale * p.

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

/** Content that could fill the viewport never shows a gap. Only the ratio of its sides matters. */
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

/** What lay under the fingers when they began stays under them, unless an edge holds it back. */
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

/** Up to here a zoom counts as none once the fingers are gone. */
export const ZOOM_AT_REST = 1.01;
