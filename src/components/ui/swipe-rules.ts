/** How far a finger moves before a swipe begins, in points. */
export const SWIPE_START = 12;

/**
 * Whether a row with `lockVerticalScroll` takes a movement as a swipe: it must be clearly sideways,
 * and to the left for a closed row or to the right for an open one.
 */
export const shouldCaptureConversationSwipe = (open: boolean, dx: number, dy: number): boolean =>
  Math.abs(dx) > SWIPE_START && Math.abs(dx) > Math.abs(dy) && (open ? dx > 0 : dx < 0);

/**
 * Whether a row is open after a swipe. The state changes if the swipe was at least `distance` long.
 */
export const settleConversationSwipe = (open: boolean, dx: number, distance: number): boolean =>
  open ? dx < distance : dx <= -distance;
