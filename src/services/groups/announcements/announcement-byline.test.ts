import { expect, test } from 'vitest';
import { t } from '@/i18n/i18n';
import { announceByline, relativeTime } from './announcement-byline';

const MINUTE = 60_000;
const DAY = 1440 * MINUTE;
const NOW = new Date(2026, 4, 3, 12).getTime();

test.each([
  [-5, '刚刚'],
  [MINUTE - 1, '刚刚'],
  [MINUTE, '1 分钟前'],
  [60 * MINUTE - 1, '59 分钟前'],
  [60 * MINUTE, '1 小时前'],
  [DAY - 1, '23 小时前'],
  [DAY, '1 天前'],
  [30 * DAY - 1, '29 天前'],
  [30 * DAY, '2026/4/3'],
  [NOW, ''],
])('after %s ms', (age, text) => {
  expect(relativeTime(NOW - age, t, NOW)).toBe(text);
});

test('names the owner only where they are known', () => {
  expect(announceByline('{when}', NOW, t, NOW)).toBe('群主 {when} · 刚刚发布');
  expect(announceByline('', NOW, t, NOW)).toBe('群主 · 刚刚发布');
});
