import { expect, test, vi } from 'vitest';
import { displayTime } from './display-time';

test.each([
  ['the clock of a relay message', { hlc: { physicalTime: 70 }, timestamp: 60 }, 70],
  ['the clock of an envelope', { hlc: { l: 70 } }, 70],
  ['the time of a message without a clock', { hlc: { physicalTime: 0 }, timestamp: 60 }, 60],
  ['now, for a message from the future', { hlc: { l: 101 }, timestamp: 60 }, 100],
  ['now, for a message without any time', { timestamp: 0 }, 100],
])('people see %s', (_, message, time) => {
  vi.useFakeTimers({ now: 100 });
  expect(displayTime(message)).toBe(time);
  vi.useRealTimers();
});
