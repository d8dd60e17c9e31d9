/** Of silence: a wave that lies still is seen too. */
const FLOOR = 0.12;
const QUIETEST_DB = -60;
/** In points. */
export const WAVE_BAR = { width: 2.5, gap: 2 } as const;

/** How high a moment stands in the wave. Without a measure it moves all the same. */
export function levelFrom(decibels: number | null | undefined): number {
  if (!Number.isFinite(decibels)) return FLOOR + Math.random() * 0.7;
  const loudness = 1 - (decibels as number) / QUIETEST_DB;
  return Math.min(1, Math.max(FLOOR, loudness));
}

/** The last `count` levels: the wave grows from the right. */
export function tailWindow(levels: readonly number[], count: number): number[] {
  if (count <= 0) return [];
  const last = levels.slice(-count);
  return [...Array(count - last.length).fill(FLOOR), ...last];
}

/** All levels in `count` bars, each as high as its loudest moment. */
export function resample(levels: readonly number[], count: number): number[] {
  if (levels.length <= count) return [...levels, ...Array(count - levels.length).fill(FLOOR)];
  const ratio = levels.length / count;
  return Array.from({ length: Math.max(0, count) }, (_, bar) => {
    const start = Math.floor(bar * ratio);
    const end = Math.max(start + 1, Math.floor((bar + 1) * ratio));
    return Math.max(FLOOR, ...levels.slice(start, end));
  });
}

/** How many bars fill a wave. None until it is measured. */
export const barCount = (width: number): number =>
  width > 0 ? Math.max(1, Math.floor((width + WAVE_BAR.gap) / (WAVE_BAR.width + WAVE_BAR.gap))) : 0;
