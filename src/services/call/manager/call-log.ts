import { callTag, type DiagLevel } from '@/diagnostics/create-push-diag-log';
import { pushLog } from '@/diagnostics/push-diag-log';
import { logFailure } from '@/lib/errors';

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
  const ctx = { mid: callTag(meetingId), callId: meetingId, stage, ...fields };
  pushLog('call', level, 'connect-timing', { ctx });
}
