export const IDENTITY_MENU_H = 96;
/** How far the menu reaches over its row. */
const OVERLAP = 8;
const MARGIN = 12;

interface Space {
  rowTop: number;
  rowHeight: number;
  windowHeight: number;
  insets: { top: number; bottom: number };
}

/** Below the row, or above it where there is no room. */
export function rowMenuTop({ rowTop, rowHeight, windowHeight, insets }: Space): number {
  const below = rowTop + rowHeight - OVERLAP;
  const lowest = windowHeight - insets.bottom - MARGIN - IDENTITY_MENU_H;
  if (below <= lowest) return below;
  return Math.max(insets.top + MARGIN, Math.min(rowTop + OVERLAP - IDENTITY_MENU_H, lowest));
}
