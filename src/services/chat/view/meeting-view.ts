import { t } from '@/i18n/i18n';
import type { Did } from '@/lib/did';
import { hoursToSeconds, minutesAndSeconds } from '@/lib/talk-time';
import type { MeetingRecord } from '@/services/chat/chat-records';
import { ConfColors, ConfMetrics } from '@/theme/call-design';

export { MEETING_CAPACITY, VIDEO_TILE_MAX } from '@/services/conference/meeting-limits';
export { ConfColors, ConfMetrics } from '@/theme/call-design';

type MediaType = MeetingRecord['mediaType'];

const STARTED = {
  audio: '{hostName} 发起了群音频',
  video: '{hostName} 发起了群视频',
  other: '{hostName} 发起了群会议',
};
const ENDED = { audio: '群音频已结束', video: '群视频已结束', other: '群会议已结束' };

export const meetingStartedText = (hostName: string, mediaType?: MediaType): string =>
  t(STARTED[mediaType ?? 'other'] ?? STARTED.other, { hostName });

export const meetingEndedTitle = (mediaType?: MediaType): string =>
  t(ENDED[mediaType ?? 'other'] ?? ENDED.other);

export function meetingRecordSubtitle(
  { durationSec, participants }: Pick<MeetingRecord, 'durationSec' | 'participants'>,
  hostName: string,
): string {
  const dur = hoursToSeconds(Math.max(0, Math.floor(durationSec)));
  return t('{hostName} 发起 · 时长 {dur} · {participants} 人参与', { hostName, dur, participants });
}

export function participantsLine(count: number, elapsedMs: number): string {
  const [mm = '', ss = ''] = minutesAndSeconds(Math.max(0, Math.floor(elapsedMs / 1000))).split(
    ':',
  );
  return t('{count} 人参与 / {mm}:{ss}', { count, mm, ss });
}

export interface VideoTile {
  did: Did;
  full: boolean;
}

/** Puts two tiles in each row. If their number is odd, the first one gets a row of its own. */
export const layoutVideoTiles = (dids: readonly Did[]): VideoTile[] =>
  dids.map((did, index) => ({ did, full: index === 0 && dids.length % 2 === 1 }));

export function rowsOfVideoTiles(tiles: readonly VideoTile[]): VideoTile[][] {
  const rows: VideoTile[][] = [];
  for (const tile of tiles) {
    const row = rows.at(-1);
    if (row?.length === 1 && !row[0]?.full && !tile.full) row.push(tile);
    else rows.push([tile]);
  }
  return rows;
}

/** The measures of the small pictures below the member whom a meeting shows in large. */
export const StageThumb = {
  size: 80,
  radius: 12,
  barH: 30,
  barPadH: 7,
  barGap: 5,
  avatar: 40,
  avatarInner: 34,
  avatarAt: { left: 20, top: 10 },
  border: 1.5,
} as const;

interface StageMember {
  /** Whether the host has muted the member. */
  muted: boolean;
  selected: boolean;
  speaking: boolean;
  videoOn: boolean;
}

export function stageThumbLook({ muted, selected, speaking, videoOn }: StageMember) {
  const { leave, haloOff, on, text } = ConfColors;
  const active = speaking ? on : null;
  return {
    border: selected ? (muted ? leave : haloOff) : active,
    nameColor: muted ? leave : (active ?? text),
    /** Whether the picture of the member is shown instead of the video. */
    avatar: !videoOn,
  };
}

/**
 * The margin on each side of the buttons for camera, microphone and leaving. Narrow windows have a
 * smaller one.
 */
export function ctlRowPad(windowWidth: number): number {
  const { ctl, micHalo, ctlRowPadH, ctlRowPadHMin } = ConfMetrics;
  const free = windowWidth - 2 * ctl - micHalo[0].size;
  return Math.min(Math.max(free / 2, ctlRowPadHMin), ctlRowPadH);
}

/** The first letters of the first two words, or the first two letters of a single word. */
export function avatarInitials(name: string): string {
  const words = name
    .trim()
    .split(/\s+/)
    .map((word) => [...word]);
  const initials = words.length > 1 ? words.flatMap(([first = '']) => first) : (words[0] ?? []);
  return initials.slice(0, 2).join('');
}
