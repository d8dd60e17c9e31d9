import { expect, test } from 'vitest';
import { foldedActionOffset } from './use-folded-action-scroll';

const VIEWPORT = { viewportY: 100, viewportHeight: 700, coveredBottom: 120, actionHeight: 20 };

test.each([
  ['above the page', { actionY: 60, currentOffset: 500 }, 552],
  ['behind the composer', { actionY: 670, currentOffset: 500 }, 478],
  ['in view', { actionY: 300, currentOffset: 500 }, null],
  ['near the end', { actionY: 700, currentOffset: 30 }, 0],
  ['at the end already', { actionY: 700, currentOffset: 0 }, null],
  ['less than a point away', { actionY: 111.5, currentOffset: 500 }, null],
  ['without room for it', { actionY: 60, currentOffset: 500, viewportHeight: 160 }, null],
])('an action %s', (_where, place, offset) => {
  expect(foldedActionOffset({ ...VIEWPORT, ...place })).toBe(offset);
});
