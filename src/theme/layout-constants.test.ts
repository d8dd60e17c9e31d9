import { expect, test } from 'vitest';
import { BOTTOM_INSET_TRIM, bottomGapWithTrim, horizontalScale } from './layout-constants';

test.each([
  [30, 402, 30],
  [16.5, 402, 17],
  [30, 360, 27],
  [16, 360, 14],
  [30, 430, 32],
])('%f points are on a screen %i wide %i', (x, width, scaled) => {
  expect(horizontalScale(x, width)).toBe(scaled);
});

test.each([
  { gap: 30, inset: 0, padding: 12 },
  { gap: 30, inset: 34, padding: 46 },
  { gap: 16, inset: 24, padding: 36 },
  { gap: 60, inset: 20, padding: 46 },
  { gap: 30, inset: 10, trim: 20, padding: 12 },
])('a gap of $gap over an inset of $inset is $padding high', ({ gap, inset, trim, padding }) => {
  expect(bottomGapWithTrim(gap, inset, trim ?? BOTTOM_INSET_TRIM)).toBe(padding);
});
