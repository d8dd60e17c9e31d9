import { serverTimeNow } from '@/core/server-clock';
import type { Translator } from '@/i18n/i18n';

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;

/** How long ago something happened. After 30 days it is the date. */
export function relativeTime(at: number, t: Translator, now = serverTimeNow()): string {
  if (!at) return '';
  const age = Math.max(0, now - at);
  if (age < MINUTE) return t('刚刚');
  if (age < HOUR) return t('{n} 分钟前', { n: Math.floor(age / MINUTE) });
  if (age < DAY) return t('{n} 小时前', { n: Math.floor(age / HOUR) });
  if (age < 30 * DAY) return t('{n} 天前', { n: Math.floor(age / DAY) });
  const day = new Date(at);
  return [day.getFullYear(), day.getMonth() + 1, day.getDate()].join('/');
}

/**
 * The line that tells who wrote an announcement, and when. `name` is empty in private groups, where
 * nobody may know the author.
 */
export function announceByline(name: string, at: number, t: Translator, now?: number): string {
  const when = relativeTime(at, t, now);
  return name ? t('群主 {name} · {when}发布', { name, when }) : t('群主 · {when}发布', { when });
}
