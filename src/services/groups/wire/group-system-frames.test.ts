import { expect, test, vi } from 'vitest';
import { canonicalDid } from '@/lib/did';
import type { MeetingRecord } from '@/services/chat/chat-records';
import {
  frameAnnouncementKey,
  frameGroupSystem,
  frameMeetingRecord,
  parseAnnouncementKey,
  parseGroupSystem,
  parseMeetingRecord,
} from './group-system-frames';

const HOST = canonicalDid('ab'.repeat(16));
const ENDED: MeetingRecord = {
  kind: 'ended',
  hostDid: HOST,
  durationSec: 12.5,
  participants: 3,
  mediaType: 'video',
};

test('frames and reads each kind', () => {
  expect(frameGroupSystem('Ada joined')).toBe('\0\0gsys:Ada joined');
  expect(parseGroupSystem(frameGroupSystem(''))).toBe('');

  const key = { epoch: 3, key: new Uint8Array(32).fill(0xab) };
  expect(frameAnnouncementKey(key)).toBe(`\0\0gannk:{"e":3,"k":"${'ab'.repeat(32)}"}`);
  expect(parseAnnouncementKey(frameAnnouncementKey(key))).toEqual(key);

  const text = frameMeetingRecord(ENDED);
  expect(text).toBe(`\0\0gmeet:{"k":"ended","h":"${HOST}","d":13,"p":3,"m":"video"}`);
  expect(parseMeetingRecord(text)).toEqual({ ...ENDED, durationSec: 13 });

  const started = { ...ENDED, kind: 'started', durationSec: -4, mediaType: undefined } as const;
  expect(parseMeetingRecord(frameMeetingRecord(started))).toEqual({ ...started, durationSec: 0 });
});

test('what a later version says of a meeting is taken as far as it is known', () => {
  const text = `\0\0gmeet:{"k":"paused","h":"${HOST}","d":1,"p":2,"m":"screen"}`;
  expect(parseMeetingRecord(text)).toMatchObject({ kind: 'ended', mediaType: undefined });
});

test('what people write is no frame, and needs no line in the log', () => {
  const warn = vi.spyOn(console, 'warn').mockClear().mockReturnValue();
  for (const parse of [parseGroupSystem, parseAnnouncementKey, parseMeetingRecord]) {
    expect(parse('gsys:hello')).toBeNull();
  }
  expect(warn).not.toHaveBeenCalled();
});

test.each([
  ['no JSON', parseAnnouncementKey, '\0\0gannk:{', '公告钥载荷解析失败'],
  ['null', parseAnnouncementKey, '\0\0gannk:null', '公告钥载荷字段不对'],
  [
    'a key in upper case',
    parseAnnouncementKey,
    `\0\0gannk:{"e":1,"k":"${'AB'.repeat(32)}"}`,
    '公告钥载荷字段不对',
  ],
  ['no JSON', parseMeetingRecord, '\0\0gmeet:', '会议记录载荷解析失败'],
  ['a number', parseMeetingRecord, '\0\0gmeet:7', '会议记录字段类型不对'],
  [
    'a text for a time',
    parseMeetingRecord,
    '\0\0gmeet:{"h":"","d":"1","p":1}',
    '会议记录字段类型不对',
  ],
])('drops a damaged frame: %s', (_name, parse, text, warning) => {
  const warn = vi.spyOn(console, 'warn').mockClear().mockReturnValue();
  expect(parse(text)).toBeNull();
  expect(warn.mock.lastCall?.[0]).toContain(warning);
});
