import { minutesAndSeconds } from '@/lib/talk-time';

// Times are seconds, as the player tells them: fractions, and nothing finite while it doesn't know.

/** The time, or the nearest that the video has. */
export function videoTime(time: number, duration: number): number {
  if (!Number.isFinite(time) || !Number.isFinite(duration)) return 0;
  return Math.min(Math.max(0, duration), Math.max(0, time));
}

/** The time that stands at a place of the track. */
export const videoSeekPosition = (x: number, width: number, duration: number): number =>
  width > 0 ? videoTime((x / width) * duration, duration) : 0;

/** "09:59", and "100:00" for a long one. */
export const formatVideoTime = (seconds: number): string =>
  minutesAndSeconds(Number.isFinite(seconds) ? Math.max(0, Math.floor(seconds)) : 0);
