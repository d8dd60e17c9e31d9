import { expect, test } from 'vitest';
import { kickCardTop } from './kick-card-top';

const insets = { top: 47, bottom: 34 };

test.each([
  ['below its row', 147, 874, 213],
  ['just below the lowest row that leaves room', 647, 874, 713],
  ['above a row at the end', 747, 874, 622],
  ['on a page that is hardly higher', 97, 260, 101],
])('stands %s', (_, y, pageHeight, top) => {
  expect(kickCardTop({ row: { y, height: 58 }, pageHeight, insets })).toBe(top);
});
