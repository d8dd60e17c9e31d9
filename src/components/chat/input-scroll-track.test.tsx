import { expect, test } from 'vitest';
import { scrollThumb } from './input-scroll-track';

const thumb = (contentHeight: number, viewportHeight: number, scrollY = 0) =>
  scrollThumb({ contentHeight, viewportHeight, scrollY }, 138);

test('shows which part of a long text is visible', () => {
  expect(thumb(276, 138)).toEqual({ trackHeight: 132, length: 66, top: 0 });
  expect(thumb(276, 138, 69)?.top).toBe(33);
  // On phones the user can pull a text beyond its end, so the position can be too large.
  expect(thumb(276, 138, 200)?.top).toBe(66);
  expect(thumb(100_000, 138)?.length).toBe(18);
});

test('is away while the field grows or shows everything', () => {
  expect(thumb(120, 92)).toBeNull();
  expect(thumb(139, 138)).toBeNull();
});
