import { expect, test } from 'vitest';
import { snapToEdge } from './snap-to-edge';

const BOUNDS = { width: 402, height: 874, top: 55, bottom: 42 };

test.each([
  ['far above on the left', { x: 107, y: -110 }, { x: 12, y: 55 }],
  ['far below, with its middle in the middle', { x: 161, y: 990 }, { x: 310, y: 742 }],
  ['a point further left', { x: 160, y: 390 }, { x: 12, y: 390 }],
])('a window that is let go %s goes to the nearer side', (_, at, rest) => {
  expect(snapToEdge(at, { width: 80, height: 90 }, BOUNDS)).toEqual(rest);
});
