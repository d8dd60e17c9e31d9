import { serverTimeNow } from '@/core/server-clock';
import type { OneToOneMeetings } from '@/services/meeting/one-to-one-meetings';
import { SignalType } from '@/services/wire/gen/signal-v1-meeting';
import { goOn, logConnectStage } from './call-log';
import { CALL_CONNECT_TIMEOUT_MS, CALL_CONNECT_TIMEOUT_REASON } from './call-manager-limits';
import type { CallQueue } from './call-queue';
import type { CurrentCall } from './current-call';
import type { FinishCall } from './finish-call';

interface CallTimersPorts {
  call: CurrentCall;
  queue: CallQueue;
  meetings: Pick<OneToOneMeetings, 'signal'>;
  finish: FinishCall;
}

export type CallTimers = ReturnType<typeof createCallTimers>;

/** Limits how long a call may ring, and how long it may take to connect after the answer. */
export function createCallTimers({ call, queue, meetings, finish }: CallTimersPorts) {
  let ringing: ReturnType<typeof setTimeout> | undefined;
  let connecting: ReturnType<typeof setTimeout> | undefined;
  let ringsUntil = 0;

  const stopRinging = (): void => clearTimeout(ringing);

  function ring(meetingId: string, forMs: number): void {
    const ringMs = Math.max(0, forMs);
    stopRinging();
    ringsUntil = serverTimeNow() + ringMs;
    ringing = setTimeout(() => {
      void queue('ring time over', async () => {
        if (!call.isIn(meetingId, 'calling', 'ringing') || call.get().accepting) return;
        console.log(`[call] 振铃 ${ringMs}ms 无应答,转未接`);
        await finish({ result: 'missed' });
      });
    }, ringMs);
  }

  return {
    ring,
    /** After an attempt to answer has failed, the call may ring for the rest of its time. */
    ringOn: (meetingId: string): void => ring(meetingId, ringsUntil - serverTimeNow()),
    stopRinging,

    /**
     * Ends the call if it isn't connected in time after the answer. If started again, the timer
     * keeps running from the first start.
     */
    startConnecting(meetingId: string): void {
      connecting ??= setTimeout(() => {
        void queue('connect time over', async () => {
          if (!call.isIn(meetingId, 'ringing', 'connecting')) return;
          logConnectStage(meetingId, 'audio_ready_timeout', {}, 'warn');
          void meetings.signal(meetingId, SignalType.SIGNAL_TYPE_HANGUP).catch(goOn);
          await finish({ result: 'failed', lastError: CALL_CONNECT_TIMEOUT_REASON });
        });
      }, CALL_CONNECT_TIMEOUT_MS);
    },
    stopConnecting(): void {
      clearTimeout(connecting);
      connecting = undefined;
    },
  };
}
