import { expect, test } from 'vitest';
import { passwordDialogLayout, passwordDialogMotionHeight } from './password-dialog-layout';
import { previewStatusSpacing } from './sheet/preview-status-layout';

test('a failure stands high on the page, and moves together on a short one', () => {
  const heights = [0, 700, 500, 300, 100];
  expect(heights.map((height) => previewStatusSpacing(height, 170))).toEqual([
    { above: 150, below: 204 },
    { above: 150, below: 204 },
    { above: 52, below: 204 },
    { above: 16, below: 40 },
    { above: 16, below: 16 },
  ]);
});

const panel = { width: 400, height: 700, fullHeight: 700, keyboardHeight: 0, bottomInset: 34 };

test.each([
  ['without a keyboard', {}, { availableHeight: 666, cardWidth: 280, maxCardHeight: 618 }],
  ['above the keyboard', { keyboardHeight: 300 }, { availableHeight: 400, maxCardHeight: 352 }],
  [
    'in a panel that has already made room',
    { keyboardHeight: 300, height: 450 },
    { availableHeight: 400 },
  ],
  ['on a narrow page', { width: 300 }, { cardWidth: 252 }],
])('the password card fits %s', (_, change, expected) => {
  expect(passwordDialogLayout({ ...panel, ...change })).toMatchObject(expected);
});

test('and follows a moving keyboard', () => {
  const heights = [
    [0, 0],
    [150, 0.5],
    [-5, 1],
    [900, 1],
  ].map(([height = 0, progress = 0]) => passwordDialogMotionHeight(panel, height, progress));
  expect(heights).toEqual([666, 533, 700, 0]);
});
