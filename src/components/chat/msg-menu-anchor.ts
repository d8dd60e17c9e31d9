/** The gap between the reactions, the message and the actions. */
export const ANCHOR_GAP = 8;
/** The smallest distance between the menu and the system's bars at the top and bottom. */
export const EDGE_PAD = 8;
/** The distance between the menu and the side of the screen at which the message is. */
export const SIDE_PAD = 16;
/**
 * The preferred top of the menu, as a share of the window's height: first for the user's own
 * messages, then for those of others.
 */
export const BAR_TOP_MINE_RATIO = 264 / 874;
export const BAR_TOP_THEIRS_RATIO = 235 / 874;

/** The place of the pressed message in the window. */
export interface MenuAnchor {
  x: number;
  y: number;
  width: number;
  height: number;
}

/**
 * Distances from the top of the window. A centred menu has no copy of the pressed message between
 * the reactions and the actions.
 */
export type MenuPlacement =
  { centered: true } | { centered: false; barTop: number; bubbleTop: number; menuTop: number };

interface Space {
  winH: number;
  /** How much of the window the system's bars cover at the top and at the bottom. */
  top: number;
  bottom: number;
  /**
   * The heights of the reactions and of the actions. 0 until they are measured, or if there are
   * none.
   */
  barH: number;
  cardH: number;
  mine: boolean;
}

export function anchorLayout(
  anchor: MenuAnchor | null,
  { winH, top, bottom, barH, cardH, mine }: Space,
): MenuPlacement {
  if (!anchor || !barH || !cardH) return { centered: true };
  const minTop = top + EDGE_PAD;
  const stack = barH + ANCHOR_GAP + anchor.height + ANCHOR_GAP + cardH;
  const lowestTop = winH - bottom - EDGE_PAD - stack;
  if (lowestTop < minTop) return { centered: true };

  const preferred = Math.round(winH * (mine ? BAR_TOP_MINE_RATIO : BAR_TOP_THEIRS_RATIO));
  const barTop = Math.max(minTop, Math.min(preferred, lowestTop));
  const bubbleTop = barTop + barH + ANCHOR_GAP;
  return { centered: false, barTop, bubbleTop, menuTop: bubbleTop + anchor.height + ANCHOR_GAP };
}
