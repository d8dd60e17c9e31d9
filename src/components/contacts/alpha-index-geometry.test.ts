import { expect, test } from 'vitest';
import { bubbleTopForIndex, dotTopForIndex, indexFromGestureY } from './alpha-index-geometry';

test.each([
  { y: 109, height: 300, count: 5, letter: 0 },
  { y: 127, height: 300, count: 5, letter: 1 },
  { y: 0, height: 300, count: 5, letter: 0 },
  { y: 300, height: 300, count: 5, letter: 4 },
  { y: 13.9, height: 82, count: 5, letter: 0 },
  { y: 14, height: 82, count: 5, letter: 1 },
])('a touch at $y of $height takes letter $letter', ({ y, height, count, letter }) => {
  expect(indexFromGestureY(y, height, count)).toBe(letter);
});

test('dot and bubble stand level with their letter', () => {
  expect(dotTopForIndex(2)).toBe(31);
  expect(bubbleTopForIndex(2)).toBe(17);
});
