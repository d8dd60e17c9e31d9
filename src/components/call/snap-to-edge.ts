/** Between a window at rest and the side of the screen. */
export const EDGE_GAP = 12;

/** Where small windows may rest: the whole screen, without its margins above and below. */
export interface FloatingBounds {
  width: number;
  height: number;
  top: number;
  bottom: number;
}

/** The place at the nearer side of the screen for a window that was let go. */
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
