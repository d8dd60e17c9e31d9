import { hasCode, logFailure, messageOf } from '@/lib/errors';
import type { CallTerminalRecovery } from '@/services/call/runtime/call-terminal-recovery';
import { measureCallStep } from '@/services/call-media/call-step-timing';
import type { OneToOneMeetings } from '@/services/meeting/one-to-one-meetings';
import { ResultCode, SignalType } from '@/services/wire/gen/signal-v1-meeting';
import { logConnectStage } from './call-log';
import type { AnswerSource, CallMediaPort } from './call-manager-types';
import type { CallMedia } from './call-media';
import type { CallQueue } from './call-queue';
import type { CallTimers } from './call-timers';
import type { CurrentCall } from './current-call';
import type { FinishCall } from './finish-call';

interface AnsweringPorts {
  call: CurrentCall;
  queue: CallQueue;
  timers: CallTimers;
  callMedia: CallMedia;
  media: Pick<CallMediaPort, 'warmAudio'>;
  meetings: Pick<OneToOneMeetings, 'signal' | 'snapshot' | 'now'>;
  recovery: Pick<CallTerminalRecovery, 'participate'>;
  finish: FinishCall;
}

/**
 * The time of a tap on "accept" decides whether the answer was in time, even if the user is then
 * asked for the microphone:
 *
 *   captureAcceptClick → permissions → markAccepting → accept
 *                             ├─ refused: reject
 *                             └─ not given yet: markAcceptFailed, and the user can answer again
 */
export function createAnswering(ports: AnsweringPorts) {
  const { call, queue, timers, callMedia, media, meetings, recovery, finish } = ports;
  /** When the user tapped "accept", in the time of the meeting's server. */
  let click: { meetingId: string; at: number } | undefined;
  let answered = '';

  const clickOn = (meetingId: string) => (click?.meetingId === meetingId ? click : undefined);

  /**
   * Notes when the user tapped "accept". Returns whether the invite could still be accepted at this
   * tap or, if `isRepeated`, at an earlier tap on the same call.
   */
  function noteClick(meetingId: string, isRepeated: boolean): boolean {
    if (!call.isIn(meetingId, 'ringing')) return false;
    const deadlineMs = meetings.snapshot(meetingId)?.invitations[0]?.deadlineMs;
    if (deadlineMs === undefined) return false;
    const at = meetings.now(meetingId);
    const known = clickOn(meetingId);
    if (at > Number(deadlineMs) && !(known && isRepeated)) return false;
    click = known ?? { meetingId, at };
    timers.stopRinging();
    timers.startConnecting(meetingId);
    return true;
  }

  function markAccepting(meetingId: string, source: AnswerSource): boolean {
    const isMarked = noteClick(meetingId, true);
    if (isMarked) call.patch({ accepting: source });
    return isMarked;
  }

  async function settleRefusal(meetingId: string, error: unknown): Promise<void> {
    logFailure('[call] centralized accept result', { meetingId })(error);
    // The server may have received the answer. If it did, the next snapshot of the meeting shows
    // that; otherwise the connect timeout ends the call.
    if (hasCode(error, 'DISCONNECTED') || hasCode(error, 'TIMEOUT')) return;
    await queue('accept refused', async () => {
      if (!call.isCurrent(meetingId)) return;
      const isElsewhere = hasCode(error, ResultCode.RESULT_CODE_ANSWERED_ELSEWHERE);
      await finish(
        isElsewhere
          ? { result: 'answered_elsewhere' }
          : { result: 'failed', lastError: messageOf(error) },
      );
    });
  }

  return {
    captureAcceptClick: (meetingId: string): boolean => noteClick(meetingId, false),
    markAccepting,

    markAcceptFailed(meetingId: string): boolean {
      if (!call.isIn(meetingId, 'ringing')) return false;
      click = undefined;
      call.patch({ accepting: undefined });
      timers.stopConnecting();
      timers.ringOn(meetingId);
      return true;
    },

    async accept(meetingId: string): Promise<void> {
      if (!call.isIn(meetingId, 'ringing')) return;
      if (!clickOn(meetingId) && !markAccepting(meetingId, 'in-app')) return;
      const clickedAt = clickOn(meetingId)?.at;

      logConnectStage(meetingId, 'accept_requested', { role: 'callee' });
      timers.stopRinging();
      answered = meetingId;
      call.patch({ phase: 'connecting' });
      timers.startConnecting(meetingId);
      media.warmAudio?.(meetingId);
      try {
        await measureCallStep(meetingId, 'accept_recovery_save', () =>
          recovery.participate(meetingId),
        );
        await measureCallStep(meetingId, 'accept_signal', () =>
          meetings.signal(meetingId, SignalType.SIGNAL_TYPE_ACCEPT, clickedAt),
        );
      } catch (error) {
        return settleRefusal(meetingId, error);
      }
      await queue('accepted', async () => {
        if (call.isWanted(meetingId)) callMedia.startConnecting();
      });
    },

    /** Whether the user has answered this call. True as soon as the answer is being sent. */
    isAnswered: (meetingId: string): boolean =>
      answered === meetingId || call.get().accepting !== undefined,
  };
}
