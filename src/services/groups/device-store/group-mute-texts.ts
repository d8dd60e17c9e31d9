import { serverTimeNow } from '@/core/server-clock';
import { t } from '@/i18n/i18n';
import { daysBetween } from '@/lib/create-time-formatters';
import { formatBubbleTime } from '@/lib/time-format';
import { canSpeak, isMuteActive, isPermanent, type Mutes } from './group-mute-rules';

// The functions in this file write the texts that tell who is forbidden to write in a group. Texts
// with a time or a number are returned translated, all others in Chinese, to be translated where
// they are shown.

const DAY_MS = 86_400_000;

/** The durations that an owner can choose from. 0 means for ever. */
export const MUTE_DURATIONS = [
  { label: '15 分钟', ms: 15 * 60_000 },
  { label: '1 小时', ms: 3_600_000 },
  { label: '12 小时', ms: 12 * 3_600_000 },
  { label: '1 天', ms: DAY_MS },
  { label: '7 天', ms: 7 * DAY_MS },
  { label: '永久', ms: 0 },
] as const;

/** When a mute ends, for example "tomorrow" with the time. */
export function muteDeadline(until: number, now = serverTimeNow()): string {
  const end = new Date(until);
  const hm = formatBubbleTime(until);
  const days = daysBetween(now, until);
  if (days <= 0) return t('今天 {hm}', { hm });
  if (days === 1) return t('明天 {hm}', { hm });
  return t('{mon}月{day}日 {hm}', { mon: end.getMonth() + 1, day: end.getDate(), hm });
}

/** The text that replaces the input field. Null if the user may write. */
export function muteBarText({ now = serverTimeNow(), ...mutes }: Mutes): string | null {
  if (canSpeak({ ...mutes, now })) return null;
  const { myMuteUntil = 0 } = mutes;
  if (!isMuteActive(myMuteUntil, now)) return '全员禁言中';
  if (isPermanent(myMuteUntil, now)) return '你已被永久禁言';
  return t('你已被禁言至 {until}', { until: muteDeadline(myMuteUntil, now) });
}

/** The text below the name of a member who is forbidden to write until this time. */
export const muteRowSub = (until: number, now = serverTimeNow()): string =>
  isPermanent(until, now) ? '永久禁言' : t('禁言至 {until}', { until: muteDeadline(until, now) });

interface MuteCounts {
  muteAllUntil: number | undefined;
  mutedMemberCount: number;
  now?: number;
}

/**
 * The text in the group's settings that tells whether all or some members are forbidden to write.
 */
export function muteSummary({ muteAllUntil, mutedMemberCount, now }: MuteCounts): string {
  if (isMuteActive(muteAllUntil, now)) return '全员禁言中';
  return mutedMemberCount > 0 ? t('{mutedMemberCount} 人被禁言', { mutedMemberCount }) : '未开启';
}
