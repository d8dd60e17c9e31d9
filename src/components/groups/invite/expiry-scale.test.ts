import { expect, test } from 'vitest';
import {
  EXPIRY_TICKS,
  expiryDaysToFraction,
  expiryTickLayout,
  fractionToExpiryDays,
  placeCurrentLabel,
} from './expiry-scale';

test.each([
  [-1, 1],
  [0.0625, 3],
  [0.25, 7],
  [0.51, 15],
  [0.8, 30],
  [0.875, 0],
  [1, 0],
])('%d of the line is %d days', (fraction, days) => {
  expect(fractionToExpiryDays(fraction)).toBe(days);
});

test('every number of days has a place of its own', () => {
  const days = Array.from({ length: 31 }, (_, day) => day);
  expect(days.map(expiryDaysToFraction).map(fractionToExpiryDays)).toEqual(days);
  expect(expiryDaysToFraction(20)).toBe(0.59375);
  expect(expiryDaysToFraction(45)).toBe(0.75);
});

test('labels stand over their ticks and stay on the card', () => {
  const boxes = EXPIRY_TICKS.map(({ fraction }) => expiryTickLayout(330, fraction, 60));
  expect(boxes.map(({ width }) => width)).toEqual([57.25, 74.5, 74.5, 74.5, 57.25]);
  expect(boxes.map(({ offset }) => offset)).toEqual([0, 7.25, 7.25, 7.25, 0]);
  expect([0, 0.5, 1].map((at) => placeCurrentLabel(330, at, 60))).toEqual([-20, 135, 290]);
});
