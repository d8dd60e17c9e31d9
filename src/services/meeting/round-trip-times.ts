import { logCallStage } from '@/services/call-media/call-step-timing';

const SLOW_MS = 300;
const MAX_SAMPLES = 512;

/** Records in the call diagnostics how fast the media server answers. */
export function createRoundTripTimes(meetingId: string) {
  const samples: number[] = [];
  let count = 0;
  let sum = 0;
  let min = Number.POSITIVE_INFINITY;
  let max = 0;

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
      const fields = { ms: Math.round(ms), n: count, baseline, slow };
      logCallStage(meetingId, 'ws_rtt', fields, slow ? 'warn' : 'info');
    },

    summarize(): void {
      if (count === 0) return;
      const sorted = [...samples].sort((a, b) => a - b);
      const median = sorted[Math.floor(sorted.length / 2)] ?? 0;
      logCallStage(meetingId, 'ws_rtt_summary', {
        n: count,
        minMs: Math.round(min),
        p50Ms: Math.round(median),
        avgMs: Math.round(sum / count),
        maxMs: Math.round(max),
      });
    },
  };
}
