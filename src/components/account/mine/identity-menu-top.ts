export const IDENTITY_MENU_H = 96;
/** By how many pixels an identity's menu covers its row in the list. */
const OVERLAP = 8;
const MARGIN = 12;

interface Space {
  rowTop: number;
  rowHeight: number;
  windowHeight: number;
  insets: { top: number; bottom: number };
}

/** The menu's top edge: below the row, or above it if there is no room below. */
export function rowMenuTop({ rowTop, rowHeight, windowHeight, insets }: Space): number {
  const below = rowTop + rowHeight - OVERLAP;
  const lowest = windowHeight - insets.bottom - MARGIN - IDENTITY_MENU_H;
  if (below <= lowest) return below;
  return Math.max(insets.top + MARGIN, Math.min(rowTop + OVERLAP - IDENTITY_MENU_H, lowest));
}
