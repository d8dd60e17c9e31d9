// Days of validity on a line from 0 to 1. Its first quarters hold fewer days than the later ones, and
// its end means that the invite never expires, which is 0 days.

export const EXPIRY_TICKS = [
  { days: 1, fraction: 0 },
  { days: 7, fraction: 0.25 },
  { days: 14, fraction: 0.5 },
  { days: 30, fraction: 0.75 },
  { days: 0, fraction: 1 },
] as const;

/** Never begins halfway from the 30 days to the end. */
const NEVER_FROM = 0.875;

/** How far labels may stand out beyond the ends of the line. */
export const LABEL_OVERHANG = 20;
export const LABEL_GAP = 8;

const STRETCHES = [
  { from: 1, to: 7, start: 0 },
  { from: 7, to: 14, start: 0.25 },
  { from: 14, to: 30, start: 0.5 },
];

export function expiryDaysToFraction(days: number): number {
  if (days === 0) return 1;
  const stretch = STRETCHES.find(({ to }) => days <= to);
  if (!stretch) return 0.75;
  const { from, to, start } = stretch;
  return start + (Math.max(0, days - from) / (to - from)) * 0.25;
}

export function fractionToExpiryDays(fraction: number): number {
  if (fraction >= NEVER_FROM) return 0;
  const stretch = STRETCHES.find(({ start }) => fraction <= start + 0.25);
  if (!stretch) return 30;
  const { from, to, start } = stretch;
  return Math.round(from + (Math.max(0, fraction - start) / 0.25) * (to - from));
}

/** The room for the label of a tick, and where in it a text of this width stands above the tick. */
export function expiryTickLayout(
  line: number,
  fraction: number,
  text: number,
): { width: number; offset: number } {
  const left = fraction === 0 ? -LABEL_OVERHANG : (fraction - 0.125) * line + LABEL_GAP / 2;
  const right = fraction === 1 ? line + LABEL_OVERHANG : (fraction + 0.125) * line - LABEL_GAP / 2;
  const width = Math.max(0, right - left);
  const centred = fraction * line - left - text / 2;
  return { width, offset: Math.max(0, Math.min(width - text, centred)) };
}

/** Where a text of this width stands under the thumb. */
export const placeCurrentLabel = (line: number, fraction: number, text: number): number =>
  Math.max(-LABEL_OVERHANG, Math.min(line + LABEL_OVERHANG - text, fraction * line - text / 2));
