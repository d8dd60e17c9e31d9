interface Comparison {
  /** One round of the measured work. */
  work: () => unknown;
  /**
   * What `work` is compared with: the least that any implementation must do, or the same work with
   * little data.
   */
  yardstick: () => unknown;
  /** The run fails if `work` takes more than this many times as long as `yardstick`. */
  atMost?: number;
  rounds?: number;
  /** Runs before each round of `work` and of `yardstick`, and isn't measured. */
  prepare?: () => unknown;
}

interface Times {
  workTimes: number[];
  yardstickTimes: number[];
}

export interface Figure {
  name: string;
  workMs: number;
  yardstickMs: number;
  ratio: number;
  atMost?: number;
  unit: string;
}

export const figures: Figure[] = [];

/** Whether to check only that the benchmarks still work. The times of such a run mean nothing. */
export const isTrial = process.argv.includes('--trial');
export const sized = (size: number, inTrial: number): number => (isTrial ? inTrial : size);

/**
 * Measures `work` against `yardstick`. They take turns, so that a busy moment of the machine
 * affects both. Only the ratio can be compared with other runs.
 */
export async function compare(
  name: string,
  { work, yardstick, atMost, rounds: fullRounds = 30, prepare = () => {} }: Comparison,
): Promise<void> {
  const rounds = sized(fullRounds, 1);
  const times: [work: number, yardstick: number][] = [];
  // The first rounds only warm up the code. Work that runs only once is long enough to do that by
  // itself.
  for (let round = rounds > 1 ? -Math.ceil(rounds / 10) : 0; round < rounds; round++) {
    await prepare();
    const workTime = await timed(work);
    await prepare();
    const pair: [number, number] = [workTime, await timed(yardstick)];
    if (round >= 0) times.push(pair);
  }
  const [workTimes, yardstickTimes] = [times.map(([ms]) => ms), times.map(([, ms]) => ms)];
  report(name, { workTimes, yardstickTimes, atMost });
}

/**
 * Reports the ratio between the measured work and the yardstick. Call this directly for what
 * `compare` can't measure, such as memory, or times that a browser reports.
 */
export function report(
  name: string,
  {
    workTimes,
    yardstickTimes,
    atMost,
    unit = 'ms',
  }: Times & Pick<Comparison, 'atMost'> & { unit?: string },
): void {
  const [workMs, yardstickMs] = [median(workTimes), median(yardstickTimes)];
  if (!(workMs > 0 && yardstickMs > 0)) throw new Error(`Nothing was measured: ${name}`);
  const figure = { name, workMs, yardstickMs, ratio: workMs / yardstickMs, atMost, unit };
  figures.push(figure);
  console.log(describe(figure));
}

export const isTooSlow = ({ ratio, atMost = Infinity }: Figure): boolean =>
  !isTrial && ratio > atMost;

function describe(figure: Figure): string {
  const { name, workMs, yardstickMs, ratio, atMost, unit } = figure;
  const limit = atMost ? `, at most ${atMost}${isTooSlow(figure) ? ': TOO SLOW' : ''}` : '';
  const times = `${workMs.toFixed(3)} ${unit} against ${yardstickMs.toFixed(3)} ${unit}`;
  return `${ratio.toFixed(2).padStart(7)} x  ${name} (${times}${limit})`;
}

export async function timed(task: () => unknown): Promise<number> {
  const start = performance.now();
  await task();
  return performance.now() - start;
}

function median(values: number[]): number {
  const sorted = values.toSorted((a, b) => a - b);
  return sorted[Math.floor(sorted.length / 2)] ?? Number.NaN;
}
