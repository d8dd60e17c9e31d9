import type { EdgeInsets } from 'react-native-safe-area-context';

export const KICK_CARD_H = 117;
const GAP = 8;

interface Place {
  /** Position of the pressed row on the page. If it is null, the card stands in the middle. */
  row: { y: number; height: number } | null;
  pageHeight: number;
  insets: Pick<EdgeInsets, 'top' | 'bottom'>;
}

/**
 * The distance from the top of the page to the card for removing a member. The card stands below
 * the member's row, or above it if there is no room below, and never leaves the page.
 */
export function kickCardTop({ row, pageHeight, insets }: Place): number {
  if (!row) return (pageHeight - KICK_CARD_H) / 2;
  const highest = insets.top + GAP;
  const lowest = pageHeight - insets.bottom - GAP - KICK_CARD_H;
  const below = row.y + row.height + GAP;
  if (below <= lowest) return below;
  const above = row.y - GAP - KICK_CARD_H;
  return above >= highest ? above : Math.max(highest, lowest);
}
