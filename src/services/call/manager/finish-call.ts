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
  /** When the call ended, as server time in milliseconds. Defaults to now. */
  ts?: number;
}

/** Ends the current call, if there is one. Must be called from a task in the call's queue. */
export type FinishCall = (end: CallEnd) => Promise<void>;

interface FinishPorts {
  call: CurrentCall;
  timers: CallTimers;
  callMedia: CallMedia;
  records: CallRecords;
  meetings: Pick<OneToOneMeetings, 'close'>;
  recovery: Pick<CallTerminalRecovery, 'local'>;
  /** Whether the user has answered on this device, even if the answer is still being sent. */
  isAnswered(meetingId: string): boolean;
}

/**
 * Every call ends here, unless the user signs out during it. If a step fails, the phone still
 * becomes free for the next call.
 */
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
    // If the call was ended on this device, `createLocalEnd` closes the meeting after it has told
    // the peer. `close` isn't awaited, because a server that is down takes long.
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
