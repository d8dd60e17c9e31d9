import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createListRests } from './list-rests';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** Reads page after page for an hour. Returns the seconds in which the pages were requested. */
function readForAnHour(rests: ReturnType<typeof createListRests>, entries: number, ms = 50) {
  const seconds: number[] = [];
  for (let at = 0; at < 3_600_000; at += ms) {
    if (rests.restLeftMs('list') === 0) {
      seconds.push(at / 1000);
      rests.notePage('list', entries, false);
    }
    vi.advanceTimersByTime(ms);
  }
  return seconds;
}

test('a list that never ends rests longer and longer, until it has ended once', () => {
  const rests = createListRests();
  const seconds = readForAnHour(rests, 1);
  const pauses = seconds.map((at, index) => at - (seconds[index - 1] ?? at));
  const long = pauses.filter((pause) => pause > 1).map(Math.round);
  expect(long.slice(0, 7)).toEqual([10, 20, 40, 80, 120, 120, 120]);
  expect(seconds.length).toBeLessThan(2000);

  vi.advanceTimersByTime(120_000);
  rests.notePage('list', 1, true);
  expect(readForAnHour(rests, 1).length).toBe(seconds.length);
});

test.each([
  ['a history of 50,000 messages', { pages: 999, entries: 50, ms: 50 }],
  ['a history from a store that sends three at once', { pages: 299, entries: 3, ms: 50 }],
  [
    'a message now and then, from a store that never names the end',
    { pages: 999, entries: 1, ms: 15_000 },
  ],
])('%s is read without a rest', (_, { pages, entries, ms }) => {
  const rests = createListRests();
  for (let page = 0; page < pages; page += 1) {
    rests.notePage('list', entries, false);
    expect(rests.restLeftMs('list')).toBe(0);
    vi.advanceTimersByTime(ms);
  }
});
