import type { DiagLevel } from '@/diagnostics/create-push-diag-log';
import { logFailure } from '@/lib/errors';
import { logCallStage } from '@/services/call-media/call-step-timing';

/** Logs an error that the call survives, for example a signal that couldn't be sent. */
export const goOn = logFailure('[call] 信令发送失败(不影响相位推进):');

/**
 * Logs an event while a call connects, such as "dial_started". `measureCallStep` logs how long
 * steps take.
 */
export function logConnectStage(
  meetingId: string,
  stage: string,
  fields: Record<string, unknown> = {},
  level: DiagLevel = 'info',
): void {
  logCallStage(meetingId, stage, { callId: meetingId, ...fields }, level);
}
