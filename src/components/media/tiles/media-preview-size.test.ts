import { expect, test } from 'vitest';
import { mediaPreviewSize } from './media-preview-size';

test.each([
  [4000, 3000, 200, 150],
  [100, 1000, 80, 260],
  [1200, 200, 200, 80],
  [50, 50, 200, 200],
  [undefined, 50, 200, 170],
  [-1, 50, 200, 170],
  [Number.POSITIVE_INFINITY, 50, 200, 170],
  [Number.MIN_VALUE, Number.MIN_VALUE, 200, 170],
  [1, 1e9, 80, 260],
])('a picture of %s by %s is shown at %s by %s', (w, h, width, height) => {
  expect(mediaPreviewSize(w, h, 200, 170)).toEqual({ width, height });
});
