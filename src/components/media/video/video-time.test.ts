import { expect, test } from 'vitest';
import { formatVideoTime, videoSeekPosition } from './video-time';

test.each([
  [59.9, '00:59'],
  [599.5, '09:59'],
  [6000, '100:00'],
  [-5, '00:00'],
  [Number.POSITIVE_INFINITY, '00:00'],
])('%d seconds read %s', (seconds, text) => {
  expect(formatVideoTime(seconds)).toBe(text);
});

test.each([
  { x: 50, width: 200, duration: 60, time: 15 },
  { x: -20, width: 200, duration: 60, time: 0 },
  { x: 300, width: 200, duration: 60, time: 60 },
  { x: 50, width: 0, duration: 60, time: 0 },
  { x: 50, width: 200, duration: Number.NaN, time: 0 },
])('$x of $width stands for $time s of $duration s', ({ x, width, duration, time }) => {
  expect(videoSeekPosition(x, width, duration)).toBe(time);
});
