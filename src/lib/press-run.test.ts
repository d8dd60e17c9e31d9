import { expect, test } from 'vitest';
import { createPressRun } from './press-run';

test.each([
  ['quick enough', [0, 1400, 2800, 4200, 5600], [4]],
  ['one gap too long', [0, 1400, 2800, 4300, 5700, 7100, 8500, 9900], [7]],
  ['going on after the fifth', [0, 1, 2, 3, 4, 5, 6, 7, 8, 9], [4, 9]],
])('five presses, %s', (_, times, ends) => {
  const press = createPressRun(5, 1500);
  const start = 1e12;
  expect(times.flatMap((time, index) => (press(start + time) ? [index] : []))).toEqual(ends);
});
