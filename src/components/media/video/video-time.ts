import { minutesAndSeconds } from '@/lib/talk-time';

// All times are in seconds, as the player reports them: with fractions, and 0 or not finite while
// they are unknown.

/** Limits a time to the video's duration. */
export function videoTime(time: number, duration: number): number {
  if (!Number.isFinite(time) || !Number.isFinite(duration)) return 0;
  return Math.min(Math.max(0, duration), Math.max(0, time));
}

/** The time at position `x` on the track of the seek bar. */
export const videoSeekPosition = (x: number, width: number, duration: number): number =>
  width > 0 ? videoTime((x / width) * duration, duration) : 0;

/** For example "09:59", or "100:00" for a long video. */
export const formatVideoTime = (seconds: number): string =>
  minutesAndSeconds(Number.isFinite(seconds) ? Math.max(0, Math.floor(seconds)) : 0);
