/** The height of a bar for silence. It isn't zero, so that the bar stays visible. */
const FLOOR = 0.12;
const QUIETEST_DB = -60;
/** The bars in the wave of a voice note, and the space between them, in points. */
export const WAVE_BAR = { width: 2.5, gap: 2 } as const;

/**
 * Converts a loudness to the height of a bar. If the recorder gives no loudness, the wave moves
 * anyway.
 */
export function levelFrom(decibels: number | null | undefined): number {
  if (!Number.isFinite(decibels)) return FLOOR + Math.random() * 0.7;
  const loudness = 1 - (decibels as number) / QUIETEST_DB;
  return Math.min(1, Math.max(FLOOR, loudness));
}

/** The last `count` levels, padded on the left: the wave grows from the right. */
export function tailWindow(levels: readonly number[], count: number): number[] {
  if (count <= 0) return [];
  const last = levels.slice(-count);
  return [...Array(count - last.length).fill(FLOOR), ...last];
}

/**
 * Fits the whole recording into `count` bars, each of which shows its loudest moment. If it is too
 * short to fill them, the last bars show silence.
 */
export function resample(levels: readonly number[], count: number): number[] {
  if (levels.length <= count) return [...levels, ...Array(count - levels.length).fill(FLOOR)];
  const ratio = levels.length / count;
  return Array.from({ length: Math.max(0, count) }, (_, bar) => {
    const start = Math.floor(bar * ratio);
    const end = Math.max(start + 1, Math.floor((bar + 1) * ratio));
    return Math.max(FLOOR, ...levels.slice(start, end));
  });
}

/** The number of bars that fill a wave of this width. */
export const barCount = (width: number): number =>
  width > 0 ? Math.max(1, Math.floor((width + WAVE_BAR.gap) / (WAVE_BAR.width + WAVE_BAR.gap))) : 0;
