import { serverTimeNow } from '@/core/server-clock';
import { callTag, type DiagLevel, type DiagOptions } from '@/diagnostics/create-push-diag-log';
import { pushLog } from '@/diagnostics/push-diag-log';

interface CallTimingPorts {
  pushLog(stage: string, level: DiagLevel, msg: string, options: DiagOptions): void;
  now(): number;
}

/** Writes to the call diagnostics how long each step of placing and ending a call takes. */
export function createCallTiming({ pushLog, now }: CallTimingPorts) {
  let traces = 0;

  const tracer = (msg: string) => (meetingId: string, scope: string) => {
    traces += 1;
    const trace = traces;
    const startedAt = now();
    let lastAt = startedAt;

    return (stage: string, fields: Record<string, unknown> = {}): void => {
      const at = now();
      const times = { stepMs: at - lastAt, totalMs: at - startedAt };
      const ctx = { mid: callTag(meetingId), scope, trace, stage, ...times, ...fields };
      pushLog('call', 'info', msg, { ctx });
      lastAt = at;
    };
  };

  return { hangupTrace: tracer('hangup-timing'), inviteTrace: tracer('invite-timing') };
}

export const { hangupTrace, inviteTrace } = createCallTiming({
  pushLog,
  now: serverTimeNow,
});
