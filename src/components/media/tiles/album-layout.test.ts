import { expect, test } from 'vitest';
import { albumLayout } from './album-layout';

test.each([
  [2, 150, { x: 117, y: 0, w: 115, h: 150 }],
  [3, 154, { x: 145, y: 78, w: 87, h: 76 }],
  [4, 232, { x: 117, y: 117, w: 115, h: 115 }],
  [5, 154, { x: 78, y: 78, w: 76, h: 76 }],
  [9, 232, { x: 156, y: 156, w: 76, h: 76 }],
])('%i items are %i high and end with their last cell', (count, height, last) => {
  const layout = albumLayout(count);
  expect(layout.cells).toHaveLength(count);
  expect(layout.cells.at(-1)).toEqual(last);
  expect(layout.height).toBe(height);
});

test('one item keeps its shape, and more than nine stay away', () => {
  expect(albumLayout(1, { w: 116, h: 58 }).cells).toEqual([{ x: 0, y: 0, w: 232, h: 116 }]);
  expect(albumLayout(1).height).toBe(170);
  // The caption below a tall picture has room for its words.
  expect(albumLayout(1, { w: 100, h: 1000 }).cells).toEqual([{ x: 0, y: 0, w: 140, h: 260 }]);
  expect(albumLayout(12)).toEqual(albumLayout(9));
});
