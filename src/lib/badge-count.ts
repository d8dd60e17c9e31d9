/** The text of a badge, which has room for three characters. */
export const badgeCount = (count: number): string => (count > 99 ? '99+' : String(count));
