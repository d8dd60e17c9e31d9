import { CallResult, EndReason, type Snapshot } from '@/services/wire/gen/signal-v1-meeting';
import type { CallEndResult } from './call-manager-types';

const RESULTS = new Map<CallResult, CallEndResult>([
  [CallResult.CALL_RESULT_ANSWERED, 'answered'],
  [CallResult.CALL_RESULT_CANCELED, 'canceled'],
  [CallResult.CALL_RESULT_REJECTED, 'rejected'],
  [CallResult.CALL_RESULT_BUSY, 'busy'],
  [CallResult.CALL_RESULT_MISSED, 'missed'],
]);

const REASONS: Partial<Record<EndReason, CallEndResult>> = {
  [EndReason.END_REASON_CANCELED]: 'canceled',
  [EndReason.END_REASON_REJECTED]: 'rejected',
  [EndReason.END_REASON_BUSY]: 'busy',
  [EndReason.END_REASON_TIMEOUT]: 'missed',
};

export const resultOf = (told: CallResult): CallEndResult => RESULTS.get(told) ?? 'failed';

/** The number that stands for the result in messages. */
export const numberOf = (result: CallEndResult): CallResult =>
  [...RESULTS].find(([, known]) => known === result)?.[0] ?? CallResult.CALL_RESULT_FAILED;

/** How a call ended in which nobody was connected. */
export const resultOfReason = (reason: EndReason): CallEndResult => REASONS[reason] ?? 'failed';

export function endOfMeeting({ connectedAtMs, endedAtMs, endReason }: Snapshot): {
  result: CallEndResult;
  durationMs?: number;
} {
  if (connectedAtMs <= 0n) return { result: resultOfReason(endReason) };
  return { result: 'answered', durationMs: Math.max(0, Number(endedAtMs - connectedAtMs)) };
}
