import { beforeEach, expect, test, vi } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { DEFAULT_PRIVACY_PREFS } from '@/services/account/privacy-requests';
import {
  CallMediaType,
  CallResult,
  CallTerminal,
  MeetingState,
  Snapshot,
  TerminalSource,
} from '@/services/wire/gen/signal-v1-meeting';
import { createCallRecoveryRuntime } from './call-recovery-runtime';

const ME = canonicalDid('1'.repeat(32));
const BEN = canonicalDid('2'.repeat(32));
const MEETING = 'ABEiM0RVZneImaq7zN3u_w';
const DEVICE = new Uint8Array(16).fill(2);
const INSTANCE = new Uint8Array(16).fill(7);

beforeEach(() => {
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockReturnValue();
  vi.useFakeTimers();
  return () => void vi.useRealTimers();
});

const snapshotOf = (changes: Partial<Snapshot>) =>
  Snapshot.fromPartial({
    ...{ meetingId: MEETING, instanceId: INSTANCE, stateVersion: 2n },
    creator: { did: ME, deviceId: DEVICE },
    ...changes,
  });

function setUp({ stored = null, blocked = false }: { stored?: unknown; blocked?: boolean } = {}) {
  let seen = snapshotOf({ state: MeetingState.MEETING_STATE_ACTIVE });
  const channel = {
    open: vi.fn(async () => seen),
    operation: () => ({ instanceId: INSTANCE, requestId: DEVICE }),
    request: vi.fn(async () => {
      const endedAtMs = BigInt(Date.now());
      seen = snapshotOf({ state: MeetingState.MEETING_STATE_ENDED, endedAtMs });
    }),
    getSnapshot: () => seen,
    close: vi.fn(),
  };
  const ports = {
    identity: { self: { did: ME, deviceId: DEVICE } },
    createMeetingChannel: () => channel,
    storage: { kvGet: vi.fn(async () => stored), kvSet: async () => {} },
    meetings: { subscribe: () => () => {} },
    ingress: { noteMeetingEnded: vi.fn(async () => {}) },
    calls: { terminal: vi.fn(async () => 1) },
    contacts: { contactsLoadedFor: () => true, isBlocked: () => blocked, isContact: () => true },
    privacyPrefs: {
      privacyPrefsLoadedFor: () => true,
      getPrivacyPrefsSnapshot: () => DEFAULT_PRIVACY_PREFS,
    },
    host: { noteCallResult: vi.fn(), onSignal: vi.fn(async () => {}) },
    writeCallRecord: vi.fn(async () => {}),
  };
  const runtime = createCallRecoveryRuntime(
    ports as unknown as Parameters<typeof createCallRecoveryRuntime>[0],
  );
  return { ...ports, ...runtime, channel };
}

const missedCall = (callerDid = BEN) =>
  ({
    type: 'call.missed',
    ...{ peerDid: BEN, fromSelf: false },
    signal: {
      ...{ meetingId: MEETING, ts: 0 },
      terminal: CallTerminal.fromPartial({
        ...{ meetingId: MEETING, callerDid, endedAtMs: 9n },
        result: CallResult.CALL_RESULT_MISSED,
        source: TerminalSource.TERMINAL_SOURCE_LOCAL,
        mediaType: CallMediaType.CALL_MEDIA_TYPE_AUDIO,
      }),
    },
  }) as const;

test('the manager hears only of ends that the journal finds credible', async () => {
  const { receiveTerminal, host, writeCallRecord } = setUp();
  await receiveTerminal(missedCall(canonicalDid('3'.repeat(32))));
  expect(host.onSignal).not.toHaveBeenCalled();
  await receiveTerminal(missedCall());
  expect(host.onSignal).toHaveBeenCalledOnce();
  await vi.waitFor(() => expect(writeCallRecord).toHaveBeenCalledOnce());
});

test.each([
  ['the call of', BEN],
  ['a call to', ME],
])('%s somebody who is blocked leaves no record', async (_, callerDid) => {
  const { receiveTerminal, noteOwnSignal, ...runtime } = setUp({ blocked: true });
  const { recovery, ingress, writeCallRecord } = runtime;
  noteOwnSignal(missedCall(callerDid));
  await receiveTerminal(missedCall(callerDid));
  await recovery.flush();
  expect(ingress.noteMeetingEnded).toHaveBeenCalledWith(ME, MEETING);
  expect(writeCallRecord).not.toHaveBeenCalled();
});

test('a call from here counts only if an own device knows of it', async () => {
  const { receiveTerminal, noteOwnSignal, writeCallRecord } = setUp();
  await receiveTerminal(missedCall(ME));
  await vi.advanceTimersByTimeAsync(0);
  expect(writeCallRecord).not.toHaveBeenCalled();
  noteOwnSignal(missedCall(ME));
  await receiveTerminal(missedCall(ME));
  await vi.waitFor(() => expect(writeCallRecord).toHaveBeenCalledOnce());
});

test('a call in which the app died is left after the restart', async () => {
  const context = {
    ...{ meetingId: MEETING, peerDid: BEN, callerDid: ME, mediaType: 'audio', apiUrl: 'https://x' },
    ...{ peerId: '', deadlineMs: 0, instanceId: [...INSTANCE], connectedAtMs: 0 },
    ...{ lastObservedMs: Date.now(), participant: true },
  };
  const stored = [{ context, pendingSend: false, sendAfter: 0 }];
  const { recovery, watchSnapshots, channel, calls, writeCallRecord, stop } = setUp({ stored });
  await recovery.load();
  watchSnapshots();
  await vi.advanceTimersByTimeAsync(5000);
  expect(channel.request).toHaveBeenCalledOnce();
  expect(channel.close).toHaveBeenCalledOnce();
  expect(writeCallRecord).toHaveBeenCalledOnce();
  expect(calls.terminal).toHaveBeenCalledOnce();
  stop();
  expect(vi.getTimerCount()).toBe(0);
});

test('journal damage costs the journal, not the calls to come', async () => {
  const { recovery, storage } = setUp();
  storage.kvGet.mockRejectedValueOnce(new SyntaxError('damaged'));
  await expect(recovery.load()).resolves.toBeUndefined();
});
