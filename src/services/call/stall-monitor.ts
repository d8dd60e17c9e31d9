import { callTag, type DiagLevel, type DiagOptions } from '@/diagnostics/create-push-diag-log';
import { pushLog } from '@/diagnostics/push-diag-log';
import { nowMonotonic } from '@/lib/monotonic-clock';
import type * as CallStepTiming from '@/services/call-media/call-step-timing';
import { getLastCallStep } from '@/services/call-media/call-step-timing';

const TICK_MS = 250;
const STALL_MS = 800;
/**
 * For each call, the log names this many moments when the app's thread was blocked. Further ones
 * are only counted.
 */
const MAX_LOGS_PER_CALL = 20;

interface StallMonitorPorts {
  nowMonotonic(): number;
  pushLog(stage: string, level: DiagLevel, msg: string, options: DiagOptions): void;
  steps: Pick<typeof CallStepTiming, 'getLastCallStep'>;
}

type ReadCall = () => { meetingId: string; phase: string };

export type StallMonitor = ReturnType<typeof createStallMonitor>;

/**
 * Writes to the call diagnostics when the app's thread was blocked during a call. A blocked thread
 * delays all timers and all replies from servers.
 */
export function createStallMonitor({ nowMonotonic, pushLog, steps }: StallMonitorPorts = live) {
  let timer: ReturnType<typeof setInterval> | undefined;
  let readCall: ReadCall;
  let mid = '-';
  let startedAt = 0;
  let tickAt = 0;
  let stalls = 0;
  let maxLagMs = 0;
  let totalLagMs = 0;

  function tick(): void {
    const now = nowMonotonic();
    const lagMs = now - tickAt - TICK_MS;
    tickAt = now;
    if (lagMs < STALL_MS) return;

    stalls += 1;
    totalLagMs += lagMs;
    maxLagMs = Math.max(maxLagMs, lagMs);
    if (stalls > MAX_LOGS_PER_CALL) return;
    const call = readCall();
    const last = steps.getLastCallStep();
    mid = callTag(call.meetingId);
    const ctx = {
      ...{ lagMs: Math.round(lagMs), mid, phase: call.phase },
      lastStep: last ? `${last.step}:${last.status}` : '-',
      sinceStepMs: last ? Math.round(now - last.at) : -1,
    };
    pushLog('call', 'warn', 'js-stall', { ctx });
  }

  return {
    start(read: ReadCall): void {
      if (timer !== undefined) return;
      readCall = read;
      mid = callTag(read().meetingId);
      startedAt = nowMonotonic();
      tickAt = startedAt;
      [stalls, maxLagMs, totalLagMs] = [0, 0, 0];
      timer = setInterval(tick, TICK_MS);
    },

    /** Stops the monitor and logs a summary. */
    stop(): void {
      if (timer === undefined) return;
      clearInterval(timer);
      timer = undefined;
      const ctx = {
        ...{ mid, stalls, maxLagMs: Math.round(maxLagMs), totalLagMs: Math.round(totalLagMs) },
        durationMs: Math.round(nowMonotonic() - startedAt),
      };
      pushLog('call', stalls > 0 ? 'warn' : 'info', 'js-stall-summary', { ctx });
    },
  };
}

const live: StallMonitorPorts = {
  nowMonotonic,
  pushLog,
  steps: { getLastCallStep },
};
