import type { Did } from '@/lib/did';
import type { CallEndRecord } from '@/services/call/manager/call-manager-types';
import { numberOf, resultOf, resultOfReason } from '@/services/call/manager/meeting-end';
import { validTerminal } from '@/services/chat/call-terminal';
import {
  CallMediaType,
  CallResult,
  CallTerminal,
  EndReason,
  type Snapshot,
  TerminalSource,
} from '@/services/wire/gen/signal-v1-meeting';
import type { CallRecoveryContext } from './recovery-entries';

type Outcome = Omit<CallTerminal, 'meetingId' | 'callerDid' | 'mediaType' | 'durationMs'>;

/** Creates the call record for the chat history. */
export function terminalDraft(
  { peerDid }: CallRecoveryContext,
  terminal: CallTerminal,
  selfDid: Did,
): CallEndRecord {
  const { meetingId, callerDid, mediaType, result, endedAtMs, durationMs } = terminal;
  return {
    meetingId,
    peerDid,
    direction: callerDid === selfDid ? 'outgoing' : 'incoming',
    mediaType: mediaType === CallMediaType.CALL_MEDIA_TYPE_VIDEO ? 'video' : 'audio',
    result: resultOf(result),
    ts: Number(endedAtMs),
    durationMs: Number(durationMs),
  };
}

/** How the call ended, according to the media server. */
export const terminalFromSnapshot = (
  context: CallRecoveryContext,
  { instanceId, stateVersion, answeredBy, answeredAtMs, ...snapshot }: Snapshot,
): CallTerminal =>
  terminalOf(context, {
    ...{ instanceId, stateVersion, answeredBy, answeredAtMs },
    connectedAtMs: snapshot.connectedAtMs,
    endedAtMs: snapshot.endedAtMs,
    result: hasRungOut(context, snapshot)
      ? CallResult.CALL_RESULT_MISSED
      : numberOf(resultOfReason(snapshot.endReason)),
    source: TerminalSource.TERMINAL_SOURCE_SIDECAR,
  });

/**
 * Whether nobody answered in time. The caller's device then leaves the call, which the server
 * reports as "canceled", like a hang-up.
 */
const hasRungOut = (
  { deadlineMs }: CallRecoveryContext,
  { endReason, endedAtMs }: Pick<Snapshot, 'endReason' | 'endedAtMs'>,
): boolean =>
  endReason === EndReason.END_REASON_CANCELED && deadlineMs > 0 && endedAtMs >= deadlineMs;

/** How the call ended, according to this device. */
export const terminalFromRecord = (
  context: CallRecoveryContext,
  { ts, result }: Pick<CallEndRecord, 'ts' | 'result'>,
): CallTerminal =>
  terminalOf(context, {
    instanceId: Uint8Array.from(context.instanceId),
    stateVersion: 0n,
    answeredBy: undefined,
    answeredAtMs: 0n,
    connectedAtMs: BigInt(Math.trunc(context.connectedAtMs)),
    endedAtMs: BigInt(Math.trunc(ts)),
    result: numberOf(result),
    source: TerminalSource.TERMINAL_SOURCE_LOCAL,
  });

/**
 * Whether this device can note an end of the call by itself. If it can't, the call would stay
 * unfinished for ever.
 */
export function canEnd(context: CallRecoveryContext): boolean {
  const ts = Math.max(context.connectedAtMs, context.lastObservedMs);
  return validTerminal(terminalFromRecord(context, { ts, result: 'missed' }));
}

/**
 * A call counts as answered only if the two people could hear each other. The server merely knows
 * when both were in the room.
 */
function terminalOf(context: CallRecoveryContext, outcome: Outcome): CallTerminal {
  const { meetingId, callerDid, mediaType, isSilent } = context;
  const { endedAtMs, result } = outcome;
  const { CALL_RESULT_ANSWERED: answered, CALL_RESULT_FAILED: failed } = CallResult;
  const connectedAtMs = isSilent ? 0n : outcome.connectedAtMs;
  const wasConnected = connectedAtMs > 0n;
  return CallTerminal.fromPartial({
    ...outcome,
    meetingId,
    callerDid,
    connectedAtMs,
    mediaType:
      mediaType === 'video'
        ? CallMediaType.CALL_MEDIA_TYPE_VIDEO
        : CallMediaType.CALL_MEDIA_TYPE_AUDIO,
    result: wasConnected ? answered : result === answered ? failed : result,
    durationMs: wasConnected ? endedAtMs - connectedAtMs : 0n,
  });
}
