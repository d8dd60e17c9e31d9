import { callTag, type DiagLevel, type DiagOptions } from '@/diagnostics/create-push-diag-log';
import { pushLog } from '@/diagnostics/push-diag-log';
import { nowMonotonic } from '@/lib/monotonic-clock';

type Fields = Record<string, unknown>;

interface CallStepTimingPorts {
  nowMonotonic(): number;
  pushLog(stage: string, level: DiagLevel, msg: string, options: DiagOptions): void;
}

/**
 * Shows in the call diagnostics how long each step of connecting took. All entries share one
 * message, so that one filter shows the whole connection.
 */
export function createCallStepTiming({ nowMonotonic, pushLog }: CallStepTimingPorts) {
  let spans = 0;
  let last: { step: string; status: string; at: number } | undefined;

  /**
   * Starts the clock for one step of connecting. The returned function stops it and takes the
   * outcome, for example "done" or "failed".
   */
  function beginCallStep(callId: string, step: string, extra: Fields = {}) {
    spans += 1;
    const context = { ...extra, mid: callTag(callId), callId, step, span: spans };
    const startedAt = nowMonotonic();
    let isOver = false;

    last = { step, status: 'start', at: startedAt };
    pushLog('call', 'info', 'connect-timing', { ctx: { ...context, status: 'start' } });

    return (status: string, extraAtEnd: Fields = {}): void => {
      if (isOver) return;
      isOver = true;

      const at = nowMonotonic();
      last = { step, status, at };
      pushLog('call', status === 'failed' ? 'warn' : 'info', 'connect-timing', {
        ctx: { ...context, ...extraAtEnd, status, elapsedMs: Math.round(at - startedAt) },
      });
    };
  }

  return {
    beginCallStep,

    async measureCallStep<T>(
      callId: string,
      step: string,
      task: () => Promise<T>,
      extra: Fields = {},
    ): Promise<T> {
      const finish = beginCallStep(callId, step, extra);
      try {
        const result = await task();
        finish('done', typeof result === 'boolean' ? { result } : {});
        return result;
      } catch (error) {
        finish('failed', { errorType: error instanceof Error ? error.name : typeof error });
        throw error;
      }
    },

    /** Logs a moment of connecting, such as the first sound. `measureCallStep` logs lengths. */
    logCallStage(callId: string, stage: string, fields: Fields = {}, level: DiagLevel = 'info') {
      pushLog('call', level, 'connect-timing', { ctx: { mid: callTag(callId), stage, ...fields } });
    },

    /** The step that was begun or ended last. It shows what was running when the thread stalled. */
    getLastCallStep: () => last,
  };
}

export const { beginCallStep, measureCallStep, logCallStage, getLastCallStep } =
  createCallStepTiming({ nowMonotonic, pushLog });
