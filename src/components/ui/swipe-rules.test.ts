import { expect, test } from 'vitest';
import { settleConversationSwipe, shouldCaptureConversationSwipe } from './swipe-rules';

test.each([
  { open: false, dx: -13, dy: 12, takes: true },
  { open: false, dx: -13, dy: 13, takes: false },
  { open: false, dx: -12, dy: 0, takes: false },
  { open: false, dx: 40, dy: 0, takes: false },
  { open: true, dx: 40, dy: 0, takes: true },
  { open: true, dx: -40, dy: 0, takes: false },
])('open $open, moved by $dx and $dy: $takes', ({ open, dx, dy, takes }) => {
  expect(shouldCaptureConversationSwipe(open, dx, dy)).toBe(takes);
});

test.each([
  { open: true, dx: 24, after: false },
  { open: true, dx: 23, after: true },
  { open: false, dx: -24, after: true },
  { open: false, dx: -23, after: false },
])('open $open, let go at $dx: $after', ({ open, dx, after }) => {
  expect(settleConversationSwipe(open, dx, 24)).toBe(after);
});
