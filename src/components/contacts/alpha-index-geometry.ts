// The sizes of the bar of index letters in the design. The bar scales all of them to the width of
// the page, except the height of a letter.

export const TRACK_W = 30;
export const LETTER_W = 20;
export const LETTER_H = 10;
export const LETTER_GAP = 8;
export const SLOT_PITCH = LETTER_H + LETTER_GAP;
/** The diameter of the dot behind the highlighted letter. */
export const DOT = 20;

export const BUBBLE_D = 48;
export const BUBBLE_TAIL_W = 20;
export const BUBBLE_TAIL_H = 24;
export const BUBBLE_TAIL_OVERLAP = 10;
export const BUBBLE_FONT = 26;
export const BUBBLE_FONT_LH = 31.2;
export const BUBBLE_TAIL_VISIBLE = BUBBLE_TAIL_W - BUBBLE_TAIL_OVERLAP;
export const BUBBLE_W = BUBBLE_D + BUBBLE_TAIL_VISIBLE;
/** The gap between the bar and the bubble that shows the touched letter. */
export const BUBBLE_GAP = 12;

export const lettersBlockHeight = (count: number, h = LETTER_H, gap = LETTER_GAP): number =>
  count * h + (count - 1) * gap;

/** The distance from the top of the letters to the dot behind the highlighted letter. */
export const dotTopForIndex = (index: number, h = LETTER_H, gap = LETTER_GAP, dot = DOT): number =>
  index * (h + gap) - (dot - h) / 2;

export const bubbleTopForIndex = (
  index: number,
  h = LETTER_H,
  gap = LETTER_GAP,
  diameter = BUBBLE_D,
): number => index * (h + gap) + h / 2 - diameter / 2;

/**
 * The index of the letter at the height `y` of the bar. The letters are in the bar's middle, and
 * each owns half of the gaps around it.
 */
export function indexFromGestureY(
  y: number,
  height: number,
  count: number,
  h = LETTER_H,
  gap = LETTER_GAP,
): number {
  const free = height - lettersBlockHeight(count, h, gap);
  const index = Math.floor((y - free / 2 + gap / 2) / (h + gap));
  return Math.min(Math.max(index, 0), count - 1);
}
