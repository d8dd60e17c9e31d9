/**
 * The gap between the pressed row and its menu, and between the menu and the edges of the screen.
 */
const GAP = 12;

interface Space {
  rowTop: number;
  rowHeight: number;
  cardHeight: number;
  windowHeight: number;
  insets: { top: number; bottom: number };
}

/**
 * Where the menu's card begins: below its row, or above if there is no room below. If neither fits,
 * it covers the row.
 */
export function actionMenuTop({ rowTop, rowHeight, cardHeight, windowHeight, insets }: Space) {
  const highest = insets.top + GAP;
  const lowest = windowHeight - insets.bottom - GAP - cardHeight;
  const below = rowTop + rowHeight + GAP;
  if (below <= lowest) return below;
  return Math.max(highest, Math.min(rowTop - GAP - cardHeight, lowest));
}
