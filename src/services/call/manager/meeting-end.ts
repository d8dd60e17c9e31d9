import { EndReason, type Snapshot } from '@/services/wire/gen/signal-v1-meeting';
import type { CallEndResult } from './call-manager-types';

const RESULTS: Partial<Record<EndReason, CallEndResult>> = {
  [EndReason.END_REASON_CANCELED]: 'canceled',
  [EndReason.END_REASON_REJECTED]: 'rejected',
  [EndReason.END_REASON_BUSY]: 'busy',
  [EndReason.END_REASON_TIMEOUT]: 'missed',
};

export function endOfMeeting({ connectedAtMs, endedAtMs, endReason }: Snapshot): {
  result: CallEndResult;
  durationMs?: number;
} {
  if (connectedAtMs <= 0n) return { result: RESULTS[endReason] ?? 'failed' };
  return { result: 'answered', durationMs: Math.max(0, Number(endedAtMs - connectedAtMs)) };
}
