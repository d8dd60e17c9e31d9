import { callTag, type DiagLevel } from '@/diagnostics/create-push-diag-log';
import { pushLog } from '@/diagnostics/push-diag-log';
import { logFailure } from '@/lib/errors';

/** For what the call tells others on its way: it goes on if nobody hears of it. */
export const goOn = logFailure('[call] 信令发送失败(不影响相位推进):');

/** A moment on the way to a call in which people talk, beside the steps that are measured. */
export function logConnectStage(
  meetingId: string,
  stage: string,
  fields: Record<string, unknown> = {},
  level: DiagLevel = 'info',
): void {
  const ctx = { mid: callTag(meetingId), callId: meetingId, stage, ...fields };
  pushLog('call', level, 'connect-timing', { ctx });
}
