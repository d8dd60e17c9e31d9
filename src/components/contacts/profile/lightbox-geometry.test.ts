import { expect, test } from 'vitest';
import { lightboxGeometry } from './lightbox-geometry';

test.each([
  {
    from: 'the cover of a profile',
    origin: { x: 0, y: 0, width: 402, height: 360 },
    start: { top: 236, scale: 1, shiftX: 0, shiftY: -257, radius: 180 },
  },
  {
    from: 'a small avatar',
    origin: { x: 153, y: 52, width: 96, height: 96 },
    start: { top: 236, scale: 96 / 402, shiftX: 0, shiftY: -337, radius: 48 },
  },
  {
    from: 'nowhere',
    origin: null,
    start: { top: 236, scale: 0.82, shiftX: 0, shiftY: 0, radius: 164.82 },
  },
])('a picture grows out of $from', ({ origin, start }) => {
  const geometry = lightboxGeometry(402, 874, origin);
  for (const [name, value] of Object.entries(start)) {
    expect(geometry[name as keyof typeof geometry], name).toBeCloseTo(value);
  }
});
