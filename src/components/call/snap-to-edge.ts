/** The gap between a small window at rest and the side of the screen. */
export const EDGE_GAP = 12;

/**
 * The area in which small windows may rest: the size of the screen, and its margins at the top and
 * bottom.
 */
export interface FloatingBounds {
  width: number;
  height: number;
  top: number;
  bottom: number;
}

/** Where a window comes to rest after a drag: at the nearer side of the screen. */
export function snapToEdge(
  { x, y }: { x: number; y: number },
  size: { width: number; height: number },
  bounds: FloatingBounds,
): { x: number; y: number } {
  const isLeft = x + size.width / 2 < bounds.width / 2;
  const lowest = bounds.height - size.height - bounds.bottom;
  return {
    x: isLeft ? EDGE_GAP : bounds.width - size.width - EDGE_GAP,
    y: Math.max(bounds.top, Math.min(y, lowest)),
  };
}
