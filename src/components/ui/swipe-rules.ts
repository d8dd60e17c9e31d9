/** How far a finger moves before a swipe begins, in points. */
export const SWIPE_START = 12;

/** A swipe that is clearly sideways, and the way that opens a closed row or closes an open one. */
export const shouldCaptureConversationSwipe = (open: boolean, dx: number, dy: number): boolean =>
  Math.abs(dx) > SWIPE_START && Math.abs(dx) > Math.abs(dy) && (open ? dx > 0 : dx < 0);

/** Whether a row is open after a swipe, if it takes `distance` to change it. */
export const settleConversationSwipe = (open: boolean, dx: number, distance: number): boolean =>
  open ? dx < distance : dx <= -distance;
