import { logFailure } from '@/lib/errors';
import type { MeetingRecord } from '@/services/chat/chat-records';
import { receivedMeeting } from '@/services/chat/received-records';
import { decodeEpochKey, type EpochKey, encodeEpochKey } from '@/services/groups/keys/epoch-key';

// System messages of a group are sent as the text of an ordinary message, with a prefix:
//
//   0 0 "gsys:"   the line that people see
//   0 0 "gannk:"  {"e": epoch, "k": key}, the key that encrypts the group's announcement
//   0 0 "gmeet:"  {"k": "started" or "ended", "h": host, "d": seconds, "p": people, "m": media type}
const SYSTEM = '\0\0gsys:';
const ANNOUNCEMENT_KEY = '\0\0gannk:';
const MEETING = '\0\0gmeet:';

const MAX_LOGGED = 120;

export const frameGroupSystem = (line: string): string => SYSTEM + line;

/** Returns whatever the sender has framed. Only `isSentNotice` tells whether the app wrote it. */
export const parseGroupSystem = (text: string): string | null => rest(text, SYSTEM);

export const frameAnnouncementKey = (key: EpochKey): string =>
  ANNOUNCEMENT_KEY + encodeEpochKey(key);

export function parseAnnouncementKey(text: string): EpochKey | null {
  const json = rest(text, ANNOUNCEMENT_KEY);
  if (json === null) return null;
  try {
    const key = decodeEpochKey(json);
    if (!key) console.warn('[group-system] 公告钥载荷字段不对,丢弃');
    return key;
  } catch (error) {
    logFailure('[group-system] 公告钥载荷解析失败,丢弃:')(error);
    return null;
  }
}

export function frameMeetingRecord(record: MeetingRecord): string {
  const { kind, hostDid, durationSec, participants, mediaType } = record;
  const seconds = Math.max(0, Math.round(durationSec));
  return (
    MEETING + JSON.stringify({ k: kind, h: hostDid, d: seconds, p: participants, m: mediaType })
  );
}

export function parseMeetingRecord(text: string): MeetingRecord | null {
  const json = rest(text, MEETING);
  if (json === null) return null;
  try {
    return meetingFrom(JSON.parse(json));
  } catch (error) {
    logFailure('[group-system] 会议记录载荷解析失败,丢弃:')(error);
    return null;
  }
}

function meetingFrom(value: unknown): MeetingRecord | null {
  const { k: kind, h: hostDid, d: durationSec, p: participants, m: mediaType } = Object(value);
  const meeting = receivedMeeting({ kind, hostDid, durationSec, participants, mediaType });
  if (!meeting) {
    const shown = JSON.stringify(value).slice(0, MAX_LOGGED);
    console.warn('[group-system] 会议记录字段类型不对,丢弃:', shown);
  }
  return meeting;
}

const rest = (text: string, prefix: string): string | null =>
  text.startsWith(prefix) ? text.slice(prefix.length) : null;
