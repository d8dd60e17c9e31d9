import { twoDigits } from './talk-time';

type Translate = (text: string, params?: Record<string, string | number>) => string;

const DAY_MS = 86_400_000;
const WEEKDAYS = ['周日', '周一', '周二', '周三', '周四', '周五', '周六'] as const;
const LONG_WEEKDAYS = [
  '星期日',
  '星期一',
  '星期二',
  '星期三',
  '星期四',
  '星期五',
  '星期六',
] as const;

/** Times are in milliseconds since the epoch. Days and hours are in the phone's time zone. */
export function createTimeFormatters(t: Translate, now: () => number) {
  /** "Yesterday" or the weekday for the six days before today. `null` for older times. */
  function recentDay(time: number, at: number, weekdays: readonly string[]): string | null {
    const days = daysBetween(time, at);
    if (days === 1) return t('昨天');
    return days < 7 ? t(weekdays[new Date(time).getDay()] ?? '') : null;
  }

  function date(time: number, pattern: string): string {
    const day = new Date(time);
    return t(pattern, { y: day.getFullYear(), m: day.getMonth() + 1, d: day.getDate() });
  }

  const olderDay = (time: number, at: number, pattern: string) =>
    date(time, sameYear(time, at) ? '{m}月{d}日' : pattern);

  /**
   * The time that a row of a list shows: the time of day for today, and the day for everything
   * earlier.
   */
  function formatListTime(time: number, at = now()): string {
    if (daysBetween(time, at) <= 0) return formatClockTime(time);
    return recentDay(time, at, WEEKDAYS) ?? olderDay(time, at, '{y}/{m}/{d}');
  }

  /** The line above the first message of a day. */
  function formatDaySeparator(time: number, at = now()): string {
    if (daysBetween(time, at) <= 0) return t('今天');
    return recentDay(time, at, LONG_WEEKDAYS) ?? olderDay(time, at, '{y}年{m}月{d}日');
  }

  return {
    formatClockTime,
    formatBubbleTime,
    formatListTime,
    formatDaySeparator,
    sameDay,
    formatEditedNote: (time: number, at = now()): string =>
      t('已编辑于{when} {time}', {
        when: formatDaySeparator(time, at),
        time: formatClockTime(time),
      }),
    formatFileDateTime: (time: number): string =>
      `${date(time, '{y}年{m}月{d}日')} ${formatClockTime(time)}`,
  };
}

/** For example "9:05". */
function formatBubbleTime(time: number): string {
  const date = new Date(time);
  return `${date.getHours()}:${twoDigits(date.getMinutes())}`;
}

/** For example "09:05". */
const formatClockTime = (time: number): string => formatBubbleTime(time).padStart(5, '0');

const midnight = (time: number) => new Date(time).setHours(0, 0, 0, 0);

const sameDay = (a: number, b: number): boolean => midnight(a) === midnight(b);

const sameYear = (a: number, b: number) => new Date(a).getFullYear() === new Date(b).getFullYear();

/**
 * The number of days from `time` to `at`, negative if `time` is later. The result is rounded
 * because days with a clock change have 23 or 25 hours.
 */
export const daysBetween = (time: number, at: number): number =>
  Math.round((midnight(at) - midnight(time)) / DAY_MS);
