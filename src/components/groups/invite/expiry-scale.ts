// Maps days of validity to positions from 0 to 1 on the slider's line. The first half of the line
// goes up to 14 days, the third quarter up to 30. The end of the line is 0 days, which means that
// the invite never expires.

export const EXPIRY_TICKS = [
  { days: 1, fraction: 0 },
  { days: 7, fraction: 0.25 },
  { days: 14, fraction: 0.5 },
  { days: 30, fraction: 0.75 },
  { days: 0, fraction: 1 },
] as const;

/** Positions from here on mean "never". It is halfway between 30 days and the end. */
const NEVER_FROM = 0.875;

/** How far labels may reach beyond the ends of the line, in points. */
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

/**
 * Returns how wide a tick's label may be, and how far its text has to be indented to be centred on
 * the tick, as far as that width allows. `text` is the width of the text in points.
 */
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

/**
 * Left position of a label `text` points wide. It is centred under the thumb, except near the ends
 * of the line, where it would reach too far beyond them.
 */
export const placeCurrentLabel = (line: number, fraction: number, text: number): number =>
  Math.max(-LABEL_OVERHANG, Math.min(line + LABEL_OVERHANG - text, fraction * line - text / 2));
