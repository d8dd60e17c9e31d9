import { expect, test, vi } from 'vitest';
import {
  canSpeak,
  isMuteActive,
  isPermanent,
  PERMANENT_UNTIL,
  untilFromDuration,
} from './group-mute-rules';
import { muteBarText, muteDeadline, muteRowSub, muteSummary } from './group-mute-texts';

const MINUTE = 60_000;
/** An evening in local time. */
const now = new Date(2026, 4, 30, 23, 40).getTime();
const later = now + MINUTE;

test('a mute holds until its end', () => {
  expect(untilFromDuration(0, now)).toBe(253_402_214_400_000);
  expect(untilFromDuration(15 * MINUTE, now)).toBe(now + 15 * MINUTE);
  expect([0, now, later].map((until) => isMuteActive(until, now))).toEqual([false, false, true]);
  expect([0, later, PERMANENT_UNTIL].map((until) => isPermanent(until, now))).toEqual([
    ...[false, false, true],
  ]);
});

const people = [
  ['nobody is muted', 0, now, false, null],
  ['they are muted', later, 0, true, '你已被禁言至 今天 23:41'],
  ['they are muted for ever', PERMANENT_UNTIL, later, false, '你已被永久禁言'],
  ['everybody is muted', 0, later, false, '全员禁言中'],
  ['everybody but them, the owner, is muted', 0, later, true, null],
] as const;

test.each(people)('%s', (_name, myMuteUntil, muteAllUntil, isOwner, text) => {
  const mutes = { myMuteUntil, muteAllUntil, isOwner, now };
  expect(muteBarText(mutes)).toBe(text);
  expect(canSpeak(mutes)).toBe(text === null);
});

test('an end is told as people would', () => {
  expect(muteDeadline(now + 20 * MINUTE, now)).toBe('明天 0:00');
  expect(muteDeadline(now + 48 * 60 * MINUTE, now)).toBe('6月1日 23:40');
  expect(muteRowSub(later, now)).toBe('禁言至 今天 23:41');
  expect(muteRowSub(PERMANENT_UNTIL, now)).toBe('永久禁言');
  expect(muteSummary({ muteAllUntil: later, mutedMemberCount: 1, now })).toBe('全员禁言中');
  expect(muteSummary({ muteAllUntil: now, mutedMemberCount: 2, now })).toBe('2 人被禁言');
  expect(muteSummary({ muteAllUntil: now, mutedMemberCount: 0, now })).toBe('未开启');
});

test('a day on which the clocks change has 25 hours', () => {
  vi.stubEnv('TZ', 'Europe/Berlin');
  const time = (hm: string) => new Date(`2026-10-25T${hm}`).getTime();
  expect(muteDeadline(time('23:30'), time('10:00'))).toBe('今天 23:30');
  vi.unstubAllEnvs();
});
