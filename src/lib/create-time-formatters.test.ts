import { afterEach, expect, test, vi } from 'vitest';
import { createTimeFormatters } from './create-time-formatters';

const fill = (text: string, params: Record<string, string | number> = {}) =>
  text.replace(/\{(\w+)\}/g, (_, name) => String(params[name]));
const at = (local: string) => new Date(local).getTime();
const format = createTimeFormatters(fill, () => at('2026-01-03T09:05'));

afterEach(() => {
  vi.unstubAllEnvs();
});

test.each([
  ['2026-01-03T00:00', '00:00', '今天'],
  ['2026-01-04T07:30', '07:30', '今天'],
  ['2026-01-02T23:59', '昨天', '昨天'],
  ['2025-12-30T12:00', '周二', '星期二'],
  ['2025-12-28T12:00', '周日', '星期日'],
  ['2025-12-27T12:00', '2025/12/27', '2025年12月27日'],
])('%s is %s in a list and %s between messages', (time, inList, separator) => {
  expect(format.formatListTime(at(time))).toBe(inList);
  expect(format.formatDaySeparator(at(time))).toBe(separator);
});

test('a day seven days ago in the same year has a date', () => {
  const now = at('2026-03-21T00:01');
  expect(format.formatListTime(at('2026-03-14T12:00'), now)).toBe('3月14日');
  expect(format.formatDaySeparator(at('2026-03-14T12:00'), now)).toBe('3月14日');
});

test('clock, note and file texts', () => {
  const time = at('2026-01-02T08:07');
  expect(format.formatClockTime(time)).toBe('08:07');
  expect(format.formatBubbleTime(time)).toBe('8:07');
  expect(format.formatEditedNote(time)).toBe('已编辑于昨天 08:07');
  expect(format.formatFileDateTime(time)).toBe('2026年1月2日 08:07');
});

test.each(['2026-03-29', '2026-10-25'])('the clocks change on %s', (day) => {
  vi.stubEnv('TZ', 'Europe/Berlin');
  const next = at(`${day}T00:00`) + 30 * 3_600_000;
  expect(format.formatDaySeparator(at(`${day}T00:30`), next)).toBe('昨天');
  expect(format.sameDay(at(`${day}T00:30`), at(`${day}T23:30`))).toBe(true);
});
