import { expect, test } from 'vitest';
import { CallResult, CallTerminal, TerminalSource } from '@/services/wire/gen/signal-v1-meeting';
import {
  mergeTerminal,
  shouldSendTerminal,
  type TerminalObservation,
  validTerminal,
} from './call-terminal';

const INSTANCE = new Uint8Array(16).fill(7);

const answered = {
  meetingId: 'abcdefghijklmnopqrst_-',
  result: CallResult.CALL_RESULT_ANSWERED,
  source: TerminalSource.TERMINAL_SOURCE_LOCAL,
  answeredAtMs: 10n,
  connectedAtMs: 12n,
  endedAtMs: 20n,
  durationMs: 8n,
};
const missed = {
  ...answered,
  ...{ result: CallResult.CALL_RESULT_MISSED, connectedAtMs: 0n, durationMs: 0n },
};
const byServer = {
  ...{ source: TerminalSource.TERMINAL_SOURCE_SIDECAR, instanceId: INSTANCE, stateVersion: 1n },
};

const seenBy = (
  origin: TerminalObservation['origin'],
  changes: Partial<CallTerminal> = {},
): TerminalObservation => ({
  origin,
  terminal: CallTerminal.fromPartial({ ...answered, ...changes }),
});

test.each<[string, TerminalObservation, TerminalObservation, string]>([
  ['the server knows better', seenBy('peer', { stateVersion: 9n }), seenBy('sidecar'), 'replace'],
  ['than this device too', seenBy('sidecar'), seenBy('local', { stateVersion: 9n }), 'keep'],
  ['the newer of two', seenBy('peer'), seenBy('peer', { stateVersion: 1n }), 'replace'],
  ['the older of two', seenBy('peer', { stateVersion: 1n }), seenBy('peer'), 'keep'],
  ['the same again', seenBy('local'), seenBy('local'), 'keep'],
  [
    'another account of equal weight',
    seenBy('local'),
    seenBy('local', { durationMs: 9n }),
    'conflict',
  ],
  ['another call', seenBy('local'), seenBy('sidecar', { meetingId: 'other' }), 'conflict'],
  [
    'another caller',
    seenBy('local', { callerDid: 'a' }),
    seenBy('sidecar', { callerDid: 'b' }),
    'conflict',
  ],
  [
    'a peer who no longer knows which instance',
    seenBy('local', { instanceId: INSTANCE }),
    seenBy('peer'),
    'conflict',
  ],
  [
    'this device, which never knew',
    seenBy('local', { instanceId: INSTANCE }),
    seenBy('local', { stateVersion: 1n }),
    'replace',
  ],
])('%s', (_, existing, incoming, decision) => {
  const value = decision === 'replace' ? incoming : existing;
  expect(mergeTerminal(existing, incoming)).toEqual({ value, decision });
  expect(mergeTerminal(null, incoming)).toEqual({ value: incoming, decision: 'replace' });
});

test.each<[string, Partial<CallTerminal>, boolean]>([
  ['an answered call', answered, true],
  ['a missed call', missed, true],
  ['an end that the server saw', { ...answered, ...byServer }, true],
  ['a short meeting id', { ...answered, meetingId: 'abc' }, false],
  ['a numbered end that only the device saw', { ...answered, stateVersion: 1n }, false],
  [
    'a server without an instance',
    { ...answered, ...byServer, instanceId: new Uint8Array(8) },
    false,
  ],
  ['an unnumbered end that the server saw', { ...answered, ...byServer, stateVersion: 0n }, false],
  ['nobody who saw it', { ...answered, source: 0 }, false],
  ['a wrong duration', { ...answered, durationMs: 9n }, false],
  ['a missed call that was connected', { ...missed, connectedAtMs: 5n }, false],
  ['a call answered after its end', { ...answered, answeredAtMs: 21n }, false],
  ['a time beyond all numbers', { ...missed, endedAtMs: 2n ** 53n }, false],
  ['no result', { ...missed, result: 0 }, false],
])('%s is valid: %#', (_, terminal, isValid) => {
  expect(validTerminal(CallTerminal.fromPartial(terminal))).toBe(isValid);
});

test.each([
  [{ ...missed, result: CallResult.CALL_RESULT_CANCELED }, 100, 100, true],
  [{ ...missed, result: CallResult.CALL_RESULT_CANCELED }, 100, 101, false],
  [{ ...missed, result: CallResult.CALL_RESULT_CANCELED }, 0, 0, false],
  [{ ...answered, result: CallResult.CALL_RESULT_CANCELED }, 0, 1, true],
  [missed, 0, 1, true],
])('the peer learns of an end that still matters: %#', (terminal, deadline, now, sent) => {
  expect(shouldSendTerminal(CallTerminal.fromPartial(terminal), deadline, now)).toBe(sent);
});
