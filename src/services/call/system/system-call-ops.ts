import { callTag } from '@/diagnostics/create-push-diag-log';
import { pushLog } from '@/diagnostics/push-diag-log';
import { logFailure, messageOf } from '@/lib/errors';
import type { SystemCallUi } from '@/platform/calls/system-call-ui';
import { logCallStage } from '@/services/call-media/call-step-timing';
import type { SystemCallMemory } from './system-call-memory';
import type { SystemCallOp } from './system-call-types';

interface SystemCallOpsPorts {
  native: SystemCallUi;
  memory: SystemCallMemory;
  /** Makes the system's call screen match the app's calls again. */
  schedule(): void;
}

type Report = Extract<SystemCallOp, { op: 'reportIncoming' | 'startOutgoing' }>;

/**
 * Reports, updates and ends calls on the system's call screen, and remembers what the system was
 * told.
 */
export function createSystemCallOps({ native, memory, schedule }: SystemCallOpsPorts) {
  const { confirmed, readied, video, starts, inFlight, refused } = memory;

  /** Waits for the system's answer. If the system refuses a call, the app shows it instead. */
  async function awaitSystem({ key, isVideo }: Report, answer: Promise<boolean>): Promise<void> {
    inFlight.add(key);
    video.set(key, isVideo);
    const isTaken = await answer;
    inFlight.delete(key);
    starts.delete(key);
    if (!isTaken) refused.add(key);
    schedule();
  }

  async function reportIncoming({ key, isVideo, name }: Report): Promise<boolean> {
    try {
      if (await native.reportIncoming(key, isVideo, name)) return true;
      pushLog('call', 'warn', 'callkit incoming refused by system');
      const reason = '(Focus / DND filter); our own UI keeps it';
      console.warn(`[callkit] the system refused the incoming call ${reason}`);
    } catch (error) {
      const ctx = { error: messageOf(error).slice(0, 160) };
      pushLog('call', 'warn', 'callkit reportIncoming failed', { ctx });
      logFailure('[callkit] reportIncoming failed:')(error);
    }
    return false;
  }

  async function startOutgoing({ key, isVideo, name }: Report): Promise<boolean> {
    const start = async () => native.startOutgoing(key, name, isVideo);
    const isTaken = await start().catch(logFailure('[callkit] startOutgoing failed:'));
    if (!isTaken) pushLog('call', 'warn', 'callkit startOutgoing refused');
    return isTaken === true;
  }

  function answerReady(ref: string): void {
    readied.add(ref);
    const supported = native.answerReady !== undefined;
    logCallStage(ref, 'callkit_answer_ready', { supported });
    native.answerReady?.(ref);
  }

  return function apply(op: SystemCallOp): unknown {
    logOp(op);
    switch (op.op) {
      case 'link':
        return native.link(op.ref, op.meetingId);
      case 'end':
        confirmed.delete(op.ref);
        readied.delete(op.ref);
        return native.end(op.ref, op.reason, op.onlyIfRinging);
      case 'reportIncoming':
        return awaitSystem(op, reportIncoming(op));
      case 'startOutgoing': {
        const start = startOutgoing(op);
        starts.set(op.key, start);
        return awaitSystem(op, start);
      }
      case 'update':
        video.set(op.key, op.isVideo);
        return native.update(op.ref, op.name, op.isVideo);
      case 'confirm':
      case 'reportOutgoingConnected':
        confirmed.add(op.ref);
        return native[op.op](op.ref);
      case 'answerReady':
        return answerReady(op.ref);
    }
  };
}

function logOp(op: SystemCallOp): void {
  const { ref, key, reason = '-', onlyIfRinging }: Record<string, unknown> = { ...op };
  const ctx = { op: op.op, ref: callTag(ref), key: callTag(key), reason, onlyIfRinging };
  pushLog('call', 'info', 'callkit op', { ctx });
}
