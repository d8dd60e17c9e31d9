import { expect, test, vi } from 'vitest';
import { displayTime, sentTime, storedReadMark } from './display-time';

test.each([
  ['the clock of a relay message', { hlc: { physicalTime: 70 }, timestamp: 60 }, 70],
  ['the clock of an envelope', { hlc: { l: 70 } }, 70],
  ['the time of a message without a clock', { hlc: { physicalTime: 0 }, timestamp: 60 }, 60],
  ['about now, for a message from the future', { hlc: { l: 9000 }, timestamp: 60 }, 4100],
  ['1970, for a message from long before', { hlc: { l: -9e15 }, timestamp: -9e15 }, 0],
  ['now, for a message without any time', { timestamp: 0 }, 100],
])('people see %s', (_, message, time) => {
  vi.useFakeTimers({ now: 100 });
  expect(displayTime(message)).toBe(time);
  vi.useRealTimers();
});

test('a stored read mark from the future is one of now', () => {
  vi.useFakeTimers({ now: 100 });
  const day = 24 * 3_600_000;
  expect([70, day, 2 * day, Number.MAX_SAFE_INTEGER].map(storedReadMark)).toEqual([
    70,
    day,
    ...[4100, 4100],
  ]);
  vi.useRealTimers();
});

test.each([
  ['by its clock', { hlc: { l: 70 }, timestamp: 60 }, 70],
  ['when it left, under a clock of before', { hlc: { l: 70 }, timestamp: 90 }, 90],
  ['about now, when it claims to leave later', { hlc: { l: 70 }, timestamp: 9000 }, 4100],
  ['by a clock that is a little ahead', { hlc: { l: 1600 }, timestamp: 1600 }, 1600],
])('a message counts as sent %s', (_, message, time) => {
  vi.useFakeTimers({ now: 100 });
  expect(sentTime(message)).toBe(time);
  vi.useRealTimers();
});
