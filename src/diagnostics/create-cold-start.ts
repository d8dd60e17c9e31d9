import type { BootStep } from '@/boot/boot-clock';
import {
  type ColdStartMilestone,
  HYDRATE_LABELS,
  type HydrateDetail,
  type HydrateOffset,
  type HydrateSubStep,
  MILESTONES,
  type MilestoneTimes,
} from './cold-start-format';
import { composeColdStartReport } from './cold-start-report';
import type { SyncTimingSummary } from './sync-timing';

export const COLD_START_KEY = 'diag.coldstart.v1';

/**
 * After the chats are shown, the report waits at most this long for the messages that came while
 * the app was closed.
 */
const CLOSE_DELAY_MS = 30_000;

export interface ColdStartPorts {
  kvGet(key: string): Promise<unknown>;
  kvSet(key: string, value: unknown): Promise<void>;
  lastSyncTiming(): SyncTimingSummary | null;
  netMs(): number;
  /** The time at which the app's first line of code ran. */
  bootT: number;
  bootSteps(): readonly BootStep[];
  log(message: string, ctx: Record<string, string>): void;
  now?(): number;
}

/** Measures one start of the app, from its first line of code until new messages show. */
export function createColdStartDiagnostics({
  kvGet,
  kvSet,
  lastSyncTiming,
  netMs,
  bootT,
  bootSteps,
  log,
  now = () => Date.now(),
}: ColdStartPorts) {
  const t0 = now();
  const times: MilestoneTimes = {};
  const net: MilestoneTimes = {};
  const hydrate: HydrateDetail = { preT0: { ms: Math.max(0, t0 - bootT) } };
  let closed = false;
  let closeTimer: ReturnType<typeof setTimeout> | undefined;

  function markHydrateSub(name: HydrateSubStep, duration: number, note?: string): void {
    if (closed || hydrate[name]) return;
    const ms = Math.max(0, Math.round(duration));
    hydrate[name] = { ms, ...(note && { note }) };
    log(`冷启动·存档·${HYDRATE_LABELS[name]}`, { ms: `${ms}`, ...(note && { note }) });
  }

  /**
   * Writes the report on how long this start of the app took. It replaces that of the previous
   * start.
   */
  async function close(): Promise<void> {
    closed = true;
    clearTimeout(closeTimer);
    const sync = lastSyncTiming();
    const record = { t0, times, net, hydrate, sync, bootT, bootSteps: bootSteps() };
    await kvSet(COLD_START_KEY, composeColdStartReport(record));
  }

  const closeQuietly = () => void close().catch(() => {});

  return {
    /** Only the first call for each milestone counts. */
    markColdStart(name: ColdStartMilestone): void {
      if (closed || times[name] !== undefined) return;
      const ms = now() - t0;
      times[name] = ms;
      net[name] = netMs();
      log(`冷启动·${MILESTONES[name]}`, { ms: `${ms}` });

      if (times.list === undefined) return;
      if (times.sync !== undefined) closeQuietly();
      else closeTimer ??= setTimeout(closeQuietly, CLOSE_DELAY_MS);
    },

    markHydrateSub,
    markHydrateOffset: (name: HydrateOffset): void => markHydrateSub(name, now() - t0),

    async timedHydrate<T>(
      name: HydrateSubStep,
      step: () => Promise<T>,
      describe?: (result: T) => string,
    ): Promise<T> {
      const begun = now();
      try {
        const result = await step();
        markHydrateSub(name, now() - begun, describe?.(result));
        return result;
      } catch (error) {
        markHydrateSub(name, now() - begun);
        throw error;
      }
    },

    /** Returns the newest saved report, which may be about an earlier start of the app. */
    async readColdStart(): Promise<string | null> {
      const text = await kvGet(COLD_START_KEY).catch(() => null);
      return typeof text === 'string' ? text : null;
    },
  };
}
