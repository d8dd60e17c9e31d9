import { expect, test } from 'vitest';
import { barCount, levelFrom, resample, tailWindow } from './voice-levels';

test('a wave stands between silence and the loudest', () => {
  expect([-90, -60, -30, 0, 6].map(levelFrom)).toEqual([0.12, 0.12, 0.5, 1, 1]);
  for (const unknown of [undefined, null, Number.NaN]) {
    expect(levelFrom(unknown)).toBeGreaterThanOrEqual(0.12);
    expect(levelFrom(unknown)).toBeLessThan(0.82);
  }
});

test('it fills from the right while recording, and from the left when still', () => {
  expect(tailWindow([0.3, 0.4, 0.5], 2)).toEqual([0.4, 0.5]);
  expect(tailWindow([0.3], 3)).toEqual([0.12, 0.12, 0.3]);
  expect(tailWindow([0.3], 0)).toEqual([]);
  expect(resample([0.3], 3)).toEqual([0.3, 0.12, 0.12]);
  expect(resample([0.3, 0.9, 0.2, 0.4, 0.5], 2)).toEqual([0.9, 0.5]);
  expect(resample([0.3], 0)).toEqual([]);
});

test('a wave that is not measured has no bars', () => {
  expect([0, 1, 7, 100].map(barCount)).toEqual([0, 1, 2, 22]);
});
