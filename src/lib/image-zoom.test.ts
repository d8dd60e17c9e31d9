import { expect, test } from 'vitest';
import { clampImageOffset, zoomImageAtFocal } from './image-zoom';

const viewport = { width: 400, height: 800 };
const wide = { width: 2000, height: 1000 };
const rest = { scale: 1, offset: { x: 0, y: 0 } };

test.each([
  { scale: 1, most: 0 },
  { scale: 2, most: 200 },
  { scale: 4, most: 600 },
])('at $scale a wide picture moves by $most to either side', ({ scale, most }) => {
  for (const side of [-1, 1]) {
    const offset = clampImageOffset({ x: side * 1e4, y: 500 }, scale, viewport, wide);
    expect(offset).toEqual({ x: most && side * most, y: 0 });
  }
});

test('what lies under the fingers stays there', () => {
  const focal = { x: 100, y: 0 };
  const zoomed = zoomImageAtFocal({ ...rest, focal }, 2, focal, viewport, wide);
  expect(zoomed).toEqual({ scale: 2, offset: { x: -100, y: 0 } });
  expect(zoomImageAtFocal({ ...rest, focal }, 9, focal, viewport, wide).scale).toBe(4);
  expect(zoomImageAtFocal({ ...zoomed, focal }, 0.1, focal, viewport, wide)).toEqual(rest);
});

test('sides that are none move nothing', () => {
  expect(clampImageOffset({ x: 5, y: 5 }, 4, viewport, { width: 0, height: 3 })).toEqual(
    rest.offset,
  );
});
