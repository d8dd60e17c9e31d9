import { expect, test } from 'vitest';
import { actionMenuTop } from './action-menu-placement';

test.each([
  { rowTop: 456, windowHeight: 800, bottom: 0, top: 548 },
  { rowTop: 457, windowHeight: 800, bottom: 0, top: 205 },
  { rowTop: 150, windowHeight: 400, bottom: 0, top: 36 },
  { rowTop: 420, windowHeight: 800, bottom: 34, top: 512 },
])('a row at $rowTop of $windowHeight has its menu at $top', ({ bottom, top, ...window }) => {
  const insets = { top: 24, bottom };
  expect(actionMenuTop({ ...window, rowHeight: 80, cardHeight: 240, insets })).toBe(top);
});
