import type { CallTerminalRecovery } from '@/services/call/runtime/call-terminal-recovery';
import type { OneToOneMeetings } from '@/services/meeting/one-to-one-meetings';
import { MeetingState, SignalType } from '@/services/wire/gen/signal-v1-meeting';
import { goOn } from './call-log';
import type { CallMedia } from './call-media';
import type { CallQueue } from './call-queue';
import { recordOf, talkedMs } from './call-records';
import type { CurrentCall } from './current-call';
import type { CallEnd, FinishCall } from './finish-call';

interface LocalEndPorts {
  call: CurrentCall;
  queue: CallQueue;
  callMedia: CallMedia;
  meetings: Pick<OneToOneMeetings, 'signal' | 'snapshot' | 'close'>;
  recovery: Pick<CallTerminalRecovery, 'local'>;
  finish: FinishCall;
}

export type LocalEnd = ReturnType<typeof createLocalEnd>;

/** Ends the call from this side. After that, events of the meeting no longer change the call. */
export function createLocalEnd(ports: LocalEndPorts) {
  const { call, queue, callMedia, meetings, recovery, finish } = ports;

  async function end(
    meetingId: string,
    signal: SignalType,
    { result, lastError }: Pick<CallEnd, 'result' | 'lastError'>,
  ): Promise<void> {
    if (!call.isWanted(meetingId)) return;
    const durationMs = talkedMs(call.get());
    const record = recordOf(call.get(), {
      result,
      ...(durationMs !== undefined && { durationMs }),
    });
    const { ts } = record;
    callMedia.silence(meetingId);
    callMedia.cancel();
    const isFailure = result === 'failed' || result === 'missed';
    call.patch({ phase: 'ending', localHangup: true, ...(isFailure && { endedByApp: true }) });

    const tell = async () => {
      await recovery.local(record).catch(goOn);
      await meetings.signal(meetingId, signal).catch(goOn);
    };
    const clearUp = () => finish({ result, lastError, durationMs, ts });
    await Promise.all([tell(), queue('local end', clearUp)]);
    await meetings.close(meetingId).catch(goOn);
  }

  async function hangup(meetingId: string): Promise<void> {
    const { isCaller, connectedAt } = call.get();
    const isActive = meetings.snapshot(meetingId)?.state === MeetingState.MEETING_STATE_ACTIVE;
    const giveUp = isCaller ? SignalType.SIGNAL_TYPE_CANCEL : SignalType.SIGNAL_TYPE_REJECT;
    await end(meetingId, isActive ? SignalType.SIGNAL_TYPE_HANGUP : giveUp, {
      result: connectedAt === undefined ? 'canceled' : 'answered',
    });
  }

  return {
    end,

    reject: (meetingId: string): Promise<void> =>
      end(meetingId, SignalType.SIGNAL_TYPE_REJECT, { result: 'rejected' }),

    hangup,

    /**
     * Ends the call because the user joins a meeting on this device. If it only rings, its caller
     * learns that the user is busy.
     */
    giveWay: (meetingId: string): Promise<void> =>
      call.isIn(meetingId, 'ringing')
        ? end(meetingId, SignalType.SIGNAL_TYPE_BUSY, { result: 'busy' })
        : hangup(meetingId),
  };
}
