import { equalBytes } from '@noble/curves/utils.js';
import { CallResult, CallTerminal, TerminalSource } from '@/services/wire/gen/signal-v1-meeting';

/** How a call ended, as reported by this device, the peer or a server. */
export interface TerminalObservation {
  origin: 'local' | 'peer' | 'sidecar';
  terminal: CallTerminal;
}

type Decision = 'replace' | 'keep' | 'conflict';

const INSTANCE_ID_BYTES = 16;
const RANK = { local: 0, peer: 1, sidecar: 2 };

/**
 * Chooses which of two reports on a call's end to believe: the server's before the peer's, and the
 * peer's before this device's own. If `incoming` contradicts what is known of the call, `existing`
 * stays.
 */
export function mergeTerminal(
  existing: TerminalObservation | null | undefined,
  incoming: TerminalObservation,
): { value: TerminalObservation; decision: Decision } {
  const decision = existing ? decide(existing, incoming) : 'replace';
  return { value: existing && decision !== 'replace' ? existing : incoming, decision };
}

function decide(existing: TerminalObservation, incoming: TerminalObservation): Decision {
  const [known, told] = [existing.terminal, incoming.terminal];
  const isVaguer = known.instanceId.length > 0 && told.instanceId.length === 0;
  if (!isSameCall(known, told) || (isVaguer && incoming.origin !== 'local')) return 'conflict';

  const rank = RANK[incoming.origin] - RANK[existing.origin];
  if (rank !== 0) return rank > 0 ? 'replace' : 'keep';
  if (told.stateVersion !== known.stateVersion) {
    return told.stateVersion > known.stateVersion ? 'replace' : 'keep';
  }
  return equalBytes(encode(known), encode(told)) ? 'keep' : 'conflict';
}

/**
 * Whether two reports can be about the same call. A field that is missing in one of them is no
 * contradiction.
 */
const isSameCall = (a: CallTerminal, b: CallTerminal): boolean =>
  a.meetingId === b.meetingId &&
  (!a.instanceId.length || !b.instanceId.length || equalBytes(a.instanceId, b.instanceId)) &&
  (!a.callerDid || !b.callerDid || a.callerDid === b.callerDid) &&
  (!a.mediaType || !b.mediaType || a.mediaType === b.mediaType);

const encode = (terminal: CallTerminal): Uint8Array => CallTerminal.encode(terminal).finish();

/**
 * Whether to tell the peer how a call has ended. If it was given up before the two were connected,
 * the peer only needs to know until it would have stopped ringing.
 */
export const shouldSendTerminal = (
  { result, connectedAtMs }: CallTerminal,
  deadlineMs: number,
  nowMs: number,
): boolean =>
  result !== CallResult.CALL_RESULT_CANCELED ||
  connectedAtMs > 0n ||
  (Number.isFinite(deadlineMs) && deadlineMs > 0 && nowMs <= deadlineMs);

/** Whether the fields of a report on how a call ended are plausible and fit together. */
export const validTerminal = (terminal: CallTerminal): boolean =>
  /^[\w-]{22}$/.test(terminal.meetingId) &&
  [0, INSTANCE_ID_BYTES].includes(terminal.instanceId.length) &&
  hasValidSource(terminal) &&
  hasValidTimes(terminal) &&
  hasValidResult(terminal);

function hasValidSource({ source, stateVersion, instanceId }: CallTerminal): boolean {
  if (source === TerminalSource.TERMINAL_SOURCE_LOCAL) return stateVersion === 0n;
  return (
    source === TerminalSource.TERMINAL_SOURCE_SIDECAR &&
    instanceId.length === INSTANCE_ID_BYTES &&
    stateVersion !== 0n
  );
}

function hasValidTimes(terminal: CallTerminal): boolean {
  const { endedAtMs, connectedAtMs, answeredAtMs, durationMs } = terminal;
  const latest = BigInt(Number.MAX_SAFE_INTEGER);
  return (
    endedAtMs > 0n &&
    endedAtMs <= latest &&
    [connectedAtMs, answeredAtMs].every((time) => time >= 0n && time <= endedAtMs) &&
    durationMs <= latest
  );
}

function hasValidResult({ result, endedAtMs, connectedAtMs, durationMs }: CallTerminal): boolean {
  if (result === CallResult.CALL_RESULT_ANSWERED) {
    return connectedAtMs > 0n && durationMs === endedAtMs - connectedAtMs;
  }
  const isKnown =
    result > CallResult.CALL_RESULT_ANSWERED && result <= CallResult.CALL_RESULT_FAILED;
  return isKnown && connectedAtMs === 0n && durationMs === 0n;
}
