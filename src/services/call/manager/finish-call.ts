import { hangupTrace } from '@/services/call/call-timing';
import type { CallTerminalRecovery } from '@/services/call/runtime/call-terminal-recovery';
import type { OneToOneMeetings } from '@/services/meeting/one-to-one-meetings';
import { goOn } from './call-log';
import type { CallEndResult } from './call-manager-types';
import type { CallMedia } from './call-media';
import { type CallRecords, recordOf } from './call-records';
import type { CallTimers } from './call-timers';
import { type CurrentCall, noCall } from './current-call';

export interface CallEnd {
  result: CallEndResult;
  lastError?: string | undefined;
  durationMs?: number | undefined;
  notificationRef?: string | undefined;
  /** Server time in milliseconds, if it ended before now. */
  ts?: number;
}

/** Ends the current call, if there is one. Runs in the call's queue. */
export type FinishCall = (end: CallEnd) => Promise<void>;

interface FinishPorts {
  call: CurrentCall;
  timers: CallTimers;
  callMedia: CallMedia;
  records: CallRecords;
  meetings: Pick<OneToOneMeetings, 'close'>;
  recovery: Pick<CallTerminalRecovery, 'local'>;
  /** Whether this device has answered, or is about to. */
  isAnswered(meetingId: string): boolean;
}

/** Every call ends here. No step that fails keeps the phone from being free again. */
export function createFinishCall(ports: FinishPorts): FinishCall {
  const { call, timers, callMedia, records, meetings, recovery, isAnswered } = ports;

  return async ({ result, lastError, durationMs, notificationRef, ts }) => {
    const ended = call.get();
    const { phase, meetingId, isCaller, localHangup } = ended;
    if (phase === 'idle') return;

    const mark = hangupTrace(meetingId, 'cleanup');
    mark('start', { result });
    const record = recordOf(ended, {
      result,
      ...(durationMs !== undefined && { durationMs }),
      ...(!isCaller && isAnswered(meetingId) && { handled: true }),
      ...(notificationRef && { notificationRef }),
      ...(ts !== undefined && { ts }),
    });
    timers.stopRinging();
    call.patch({ phase: 'ending', lastError });
    mark(callMedia.silence(meetingId) ? 'local_silence_requested' : 'local_silence_failed');
    await recovery.local(record).catch(goOn);

    timers.stopConnecting();
    await callMedia.stop(mark);
    // Who hangs up here has told the meeting so, and closes it afterwards. A dead one takes its time.
    if (!localHangup) void meetings.close(meetingId).catch(goOn);
    callMedia.forgetKeys();
    mark('keys_cleared');

    records.write(record);
    mark('record_dispatched');
    call.patch({ phase: 'ended' });
    call.set({ ...noCall(), ...(lastError && { lastError }) });
    mark('idle');
  };
}
