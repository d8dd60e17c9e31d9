import { beforeEach, expect, test, vi } from 'vitest';
import { canonicalDid, type Did } from '@/lib/did';
import { CodedError } from '@/lib/errors';
import {
  CallMediaType,
  CallResult,
  CallTerminal,
  EndReason,
  MeetingState,
  Snapshot,
  TerminalSource,
} from '@/services/wire/gen/signal-v1-meeting';
import { createCallTerminalRecovery } from './call-terminal-recovery';
import type { CallRecoveryContext } from './recovery-entries';

const ME = canonicalDid('1'.repeat(32));
const BEN = canonicalDid('2'.repeat(32));
const CEM = canonicalDid('3'.repeat(32));
const MEETING = 'ABEiM0RVZneImaq7zN3u_w';
const INSTANCE = new Uint8Array(16).fill(7);
const START = 1_700_000_000_000;
const DAY_MS = 24 * 3600_000;
const FORGOTTEN = {
  state: MeetingState.MEETING_STATE_NOT_FOUND,
  instanceId: new Uint8Array(),
};

beforeEach(() => {
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockReturnValue();
});

const contextOf = (changes: Partial<CallRecoveryContext> = {}): CallRecoveryContext => ({
  ...{ meetingId: MEETING, peerDid: BEN, callerDid: ME, mediaType: 'audio' },
  ...{ apiUrl: 'https://sfu.example/sfu/v1', peerId: 'p', deadlineMs: START + 60_000 },
  ...{ instanceId: [...INSTANCE], connectedAtMs: 0, lastObservedMs: START, participant: true },
  ...changes,
});

const ended = (changes: Partial<Snapshot> = {}): Snapshot =>
  Snapshot.fromPartial({
    ...{ meetingId: MEETING, instanceId: INSTANCE, stateVersion: 3n },
    state: MeetingState.MEETING_STATE_ENDED,
    endReason: EndReason.END_REASON_HANGUP,
    answeredBy: { did: BEN, deviceId: INSTANCE },
    connectedAtMs: BigInt(START + 1000),
    endedAtMs: BigInt(START + 5000),
    ...changes,
  });

const told = (changes: Partial<CallTerminal> = {}): CallTerminal =>
  CallTerminal.fromPartial({
    ...{ meetingId: MEETING, instanceId: INSTANCE, callerDid: BEN },
    result: CallResult.CALL_RESULT_MISSED,
    endedAtMs: BigInt(START),
    source: TerminalSource.TERMINAL_SOURCE_LOCAL,
    mediaType: CallMediaType.CALL_MEDIA_TYPE_AUDIO,
    ...changes,
  });

async function setUp(stored: unknown = null) {
  const disk = { entries: stored };
  const clock = { now: START };
  const ports = {
    ...{ selfDid: ME, now: () => clock.now },
    load: async () => structuredClone(disk.entries),
    save: vi.fn(async (entries: readonly object[]) => {
      disk.entries = JSON.parse(JSON.stringify(entries));
    }),
    ended: vi.fn(async () => {}),
    record: vi.fn(async () => {}),
    send: vi.fn(async () => 1),
    trusts: (caller: Did) => caller === BEN,
    recover: vi.fn(async (): Promise<Snapshot> => {
      throw new Error('unreachable');
    }),
  };
  const journal = createCallTerminalRecovery(ports);
  await journal.load();
  return { ...ports, ...journal, disk, clock };
}

const recorded = (result: string) => [expect.objectContaining({ result }), expect.anything()];

test('the caller tells how the call ended at once, the callee only if nobody has', async () => {
  const caller = await setUp();
  await caller.track(contextOf());
  await caller.snapshot(MEETING, ended());
  await caller.flush();
  const record = { result: 'answered', direction: 'outgoing', durationMs: 4000 };
  expect(caller.record.mock.calls).toMatchObject([[record, { origin: 'sidecar' }]]);
  expect(caller.send).toHaveBeenCalledOnce();

  const callee = await setUp();
  await callee.track(contextOf({ callerDid: BEN, participant: false }));
  await callee.participate(MEETING);
  await callee.noteSound(MEETING);
  await callee.snapshot(MEETING, ended());
  await callee.flush();
  expect(callee.record).toHaveBeenCalledOnce();
  callee.clock.now += 5000;
  await callee.flush();
  expect(callee.send).toHaveBeenCalledOnce();
  await callee.flush();
  expect(callee.send).toHaveBeenCalledOnce();

  callee.clock.now += 120_001;
  await callee.flush();
  expect(callee.disk.entries).toEqual([]);
});

test('somebody without devices is told ever less often, and in the end no more', async () => {
  const { track, snapshot, flush, clock, send, record, disk } = await setUp();
  send.mockRejectedValue(new CodedError('ERR_NO_DEVICES'));
  await track(contextOf());
  await snapshot(MEETING, ended());
  for (; clock.now < START + 2 * DAY_MS; clock.now += 15_000) await flush();
  expect(send.mock.calls.length).toBeLessThan(40);
  expect(record.mock.calls.length).toBeLessThan(40);
  expect(disk.entries).toEqual([]);
});

test.each([
  ['sent while it may still ring', START + 59_000, 1],
  ['not sent later', START + 60_001, 0],
])('a call that was called off is %s', async (_, now, times) => {
  const { track, local, flush, clock, send, disk } = await setUp();
  await track(contextOf());
  clock.now = now;
  await local({ meetingId: MEETING, result: 'canceled', ts: now });
  await flush();
  expect(send).toHaveBeenCalledTimes(times);
  expect(disk.entries).toMatchObject([{ settledAt: now, pendingSend: false }]);
});

test('the server knows better than this device, and both than a silent peer', async () => {
  const { track, local, snapshot, flush, record, receive, send } = await setUp();
  await track(contextOf());
  // The server hasn't reported yet that the call was connected, so "answered" is recorded as
  // "failed".
  await local({ meetingId: MEETING, result: 'answered', ts: START });
  await flush();
  expect(record).toHaveBeenLastCalledWith(...recorded('failed'));
  await snapshot(MEETING, ended());
  await flush();
  expect(record).toHaveBeenLastCalledWith(...recorded('answered'));
  expect(send).toHaveBeenCalledTimes(2);

  expect(await receive(BEN, told({ callerDid: ME }))).toBe(true);
  await flush();
  expect(record).toHaveBeenCalledTimes(2);
});

test('a call that could not be placed was not called off by the user', async () => {
  const { track, local, snapshot, flush, record } = await setUp();
  await track(contextOf());
  await local({ meetingId: MEETING, result: 'failed', ts: START });
  const endReason = EndReason.END_REASON_CANCELED;
  await snapshot(MEETING, ended({ connectedAtMs: 0n, endReason }));
  await flush();
  expect(record).toHaveBeenLastCalledWith(...recorded('failed'));
});

test.each([
  ['called off while it rang', START + 59_000, 'canceled'],
  ['missed once it had rung to the end', START + 60_000, 'missed'],
])('a call that the caller left is %s', async (_, endedAt, result) => {
  const { track, snapshot, flush, record, clock } = await setUp();
  await track(contextOf({ callerDid: BEN, participant: false }));
  clock.now = endedAt;
  const endReason = EndReason.END_REASON_CANCELED;
  await snapshot(MEETING, ended({ connectedAtMs: 0n, endedAtMs: BigInt(endedAt), endReason }));
  await flush();
  expect(record).toHaveBeenLastCalledWith(...recorded(result));
});

test('a peer tells of calls that this device has missed, but not of those of others', async () => {
  const { receive, flush, record, send } = await setUp();
  expect(await receive(BEN, told({ callerDid: CEM }))).toBe(false);
  expect(await receive(BEN, told({ endedAtMs: 0n }))).toBe(false);
  const tomorrow = BigInt(START + DAY_MS);
  expect(await receive(BEN, told({ endedAtMs: tomorrow }), { notificationRef: 'push' })).toBe(true);
  expect(await receive(CEM, told({ callerDid: CEM }))).toBe(false);
  await flush();
  const missed = { result: 'missed', notificationRef: 'push', ts: START };
  expect(record.mock.calls).toMatchObject([[missed, {}]]);
  expect(send).not.toHaveBeenCalled();
});

test('what fails is tried again, and what has changed meanwhile is not settled', async () => {
  const { track, snapshot, flush, record, send, disk } = await setUp();
  await track(contextOf());
  await snapshot(MEETING, ended({ connectedAtMs: 0n }));
  send.mockRejectedValueOnce(new Error('offline'));
  await flush();
  expect(disk.entries).toMatchObject([{ pendingSend: true }]);

  record.mockImplementationOnce(() => snapshot(MEETING, ended({ stateVersion: 4n })));
  await flush();
  expect(send).toHaveBeenCalledOnce();
  await flush();
  expect(record).toHaveBeenLastCalledWith(...recorded('answered'));
  expect(disk.entries).toMatchObject([{ settledAt: START }]);
});

test('a restart keeps what is known, and skips what is damaged', async () => {
  const before = await setUp();
  await before.track(contextOf());
  await before.snapshot(MEETING, ended());
  const [entry] = before.disk.entries as [{ observation: { terminal: object } }];
  const damaged = { ...entry, observation: { origin: 'peer', terminal: { instanceId: '%' } } };

  const { flush, record } = await setUp([damaged, null, {}, entry]);
  await flush();
  expect(record).toHaveBeenCalledOnce();
  const terminal = { instanceId: INSTANCE, stateVersion: 3n, endedAtMs: BigInt(START + 5000) };
  expect(record).toHaveBeenCalledWith(expect.anything(), {
    origin: 'sidecar',
    terminal: expect.objectContaining(terminal),
  });
});

test.each<[string, Partial<CallRecoveryContext>, Partial<Snapshot> | null, string | null]>([
  ['as the server says', {}, {}, 'answered'],
  ['failed, if nobody could hear the other', { isSilent: true }, {}, 'failed'],
  ['called off, if the server has forgotten it', {}, FORGOTTEN, 'canceled'],
  ['missed, without a server to ask', { callerDid: BEN, apiUrl: '' }, null, 'missed'],
  ['answered, if it had connected', { connectedAtMs: START - 9, apiUrl: '' }, null, 'answered'],
  [
    'as this device knows it, if the server talks nonsense',
    { lastObservedMs: START - 9 },
    { endedAtMs: 1n },
    'answered',
  ],
  ['open while it still rings', {}, { state: MeetingState.MEETING_STATE_RINGING }, null],
  [
    'called off, though the server lets it ring for a day',
    { lastObservedMs: START - DAY_MS - 1 },
    { state: MeetingState.MEETING_STATE_RINGING },
    'canceled',
  ],
  ['open while the server is away', {}, null, null],
  [
    'called off, once the server is away for a day',
    { lastObservedMs: START - DAY_MS - 1 },
    null,
    'canceled',
  ],
])('a call from before a restart is %s', async (_, context, seen, result) => {
  const entry = { context: contextOf(context), pendingSend: false, sendAfter: 0 };
  const { recover, record, flush } = await setUp([entry]);
  if (seen) recover.mockResolvedValue(ended(seen));
  await flush();
  expect(record.mock.calls).toEqual(result ? [recorded(result)] : []);
});

const STRANGERS = { callerDid: CEM, peerDid: CEM };

test.each<[string, Partial<CallRecoveryContext>, number, string]>([
  ['never, if the phone only rang', { ...STRANGERS, participant: false }, 0, 'missed'],
  ['for a minute, if the user has accepted', { ...STRANGERS, connectedAtMs: 1 }, 3, 'answered'],
])('a stranger’s silent server is asked %s', async (_, context, times, result) => {
  const entry = { context: contextOf(context), pendingSend: false, sendAfter: 0 };
  const { recover, record, flush, clock } = await setUp([entry]);
  for (; clock.now < START + 200_000; clock.now += 20_000) await flush();
  expect(recover).toHaveBeenCalledTimes(times);
  expect(record).toHaveBeenLastCalledWith(...recorded(result));
});

test('of calls that others cause, only so many are kept, and none without an end', async () => {
  const instanceId = [1, 2, 3];
  const endless = { context: contextOf({ instanceId }), pendingSend: false, sendAfter: 0 };
  const { track, flush, recover, disk } = await setUp([endless]);
  await flush();
  expect(recover).not.toHaveBeenCalled();

  await track(contextOf());
  for (let n = 0; n < 200; n += 1) {
    const meetingId = `${n}`.padStart(22, 'a');
    await track(contextOf({ ...STRANGERS, meetingId, participant: false }));
  }
  expect(disk.entries).toHaveLength(101);
  expect(disk.entries).toContainEqual(expect.objectContaining({ context: contextOf() }));
});

test('a call that rings can be answered, however many others are reported meanwhile', async () => {
  const { track, receive, participate } = await setUp();
  await track(contextOf({ callerDid: BEN, participant: false }));
  for (let n = 0; n < 200; n += 1) {
    await receive(CEM, told({ meetingId: `${n}`.padStart(22, 'a'), callerDid: CEM }));
  }
  await expect(participate(MEETING)).resolves.toBeUndefined();
});

test('a call that rings again after a restart is not asked about', async () => {
  const { track, recover, flush } = await setUp([
    { context: contextOf(), pendingSend: false, sendAfter: 0 },
  ]);
  await track(contextOf());
  await flush();
  expect(recover).not.toHaveBeenCalled();
});
