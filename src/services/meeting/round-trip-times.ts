import { callTag, type DiagLevel, type DiagOptions } from '@/diagnostics/create-push-diag-log';

const SLOW_MS = 300;
const MAX_SAMPLES = 512;

export type PushLog = (stage: string, level: DiagLevel, msg: string, options: DiagOptions) => void;

/** Records in the call diagnostics how fast the media server answers. */
export function createRoundTripTimes(meetingId: string, pushLog: PushLog) {
  const samples: number[] = [];
  let count = 0;
  let sum = 0;
  let min = Number.POSITIVE_INFINITY;
  let max = 0;

  function log(level: DiagLevel, fields: Record<string, unknown>): void {
    pushLog('call', level, 'connect-timing', { ctx: { mid: callTag(meetingId), ...fields } });
  }

  return {
    add(ms: number): void {
      count += 1;
      sum += ms;
      min = Math.min(min, ms);
      max = Math.max(max, ms);
      if (samples.length < MAX_SAMPLES) samples.push(ms);

      const baseline = count === 1;
      const slow = ms >= SLOW_MS;
      if (!baseline && !slow) return;
      const fields = { stage: 'ws_rtt', ms: Math.round(ms), n: count, baseline, slow };
      log(slow ? 'warn' : 'info', fields);
    },

    summarize(): void {
      if (count === 0) return;
      const sorted = [...samples].sort((a, b) => a - b);
      const median = sorted[Math.floor(sorted.length / 2)] ?? 0;
      log('info', {
        stage: 'ws_rtt_summary',
        n: count,
        minMs: Math.round(min),
        p50Ms: Math.round(median),
        avgMs: Math.round(sum / count),
        maxMs: Math.round(max),
      });
    },
  };
}
