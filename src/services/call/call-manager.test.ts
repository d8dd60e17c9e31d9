import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createDeferred } from '@/lib/deferred';
import { canonicalDid } from '@/lib/did';
import { CodedError } from '@/lib/errors';
import { MeetingChannelError } from '@/services/meeting/meeting-error';
import {
  CallResult,
  CallTerminal,
  EndReason,
  MeetingState,
  ResultCode,
} from '@/services/wire/gen/signal-v1-meeting';
import {
  inviteOf,
  ME,
  MEETING,
  MY_DEVICE,
  OTHER_DEVICE,
  PEER,
  setUpManager,
  windowFrom,
} from './manager/call-manager-fixture';

const START = 1_700_000_000_000;
const { MEETING_STATE_ACTIVE, MEETING_STATE_ENDED } = MeetingState;
const OTHER_MEETING = 'AAAAAAAAAAAAAAAAAAAAAA';

beforeEach(() => {
  vi.useFakeTimers({ now: START });
});
afterEach(() => {
  vi.useRealTimers();
});

type Outcome = { result: string; lastError?: string };

const never = () => new Promise<never>(() => {});

test('a call is placed, answered, and recorded with the time talked', async () => {
  const call = setUpManager();
  await call.talk();
  expect(call.manager.getState()).toMatchObject({ phase: 'connected', connectedAt: START });

  await call.flush(5000);
  await call.manager.hangup(call.manager.getState().meetingId);
  expect(call.records).toMatchObject([
    { direction: 'outgoing', result: 'answered', peerDid: PEER, durationMs: 5000 },
  ]);
  expect(call.phases).toEqual(['calling', 'connecting', 'connected', 'ending', 'ended', 'idle']);
  expect(call.steps).toEqual(['create', 'room', 'devices', 'hangup', 'leave room', 'close']);
});

test('an incoming call rings, is answered, and counts as dealt with', async () => {
  const call = setUpManager();
  await call.ring();
  expect(call.manager.getState()).toMatchObject({ phase: 'ringing', peerDid: PEER });

  expect(call.manager.captureAcceptClick(MEETING)).toBe(true);
  await call.manager.accept(MEETING);
  await call.flush();
  expect(call.recovery.participate).toHaveBeenCalledWith(MEETING);
  expect(call.manager.getState().phase).toBe('connected');

  const endedAtMs = BigInt(START + 3000);
  const connectedAtMs = BigInt(START);
  const endReason = EndReason.END_REASON_HANGUP;
  await call.tell({ state: MEETING_STATE_ENDED, connectedAtMs, endedAtMs, endReason });
  expect(call.records).toMatchObject([
    { direction: 'incoming', result: 'answered', durationMs: 3000, handled: true },
  ]);
  expect(call.notices).toEqual([]);
});

test.each<[string, (call: ReturnType<typeof setUpManager>) => void, Outcome]>([
  [
    'no media server answers',
    ({ media }) => media.locate.mockRejectedValue(new Error('offline')),
    { result: 'failed', lastError: 'sfu_unreachable' },
  ],
  [
    'the control channel times out',
    ({ meetings }) => meetings.open.mockRejectedValue(new MeetingChannelError('TIMEOUT', 'late')),
    { result: 'failed', lastError: 'sfu_unreachable' },
  ],
  [
    'the room can never be entered',
    ({ media }) => media.connect.mockRejectedValue(new Error('no route')),
    { result: 'failed', lastError: 'sfu_unreachable' },
  ],
  [
    'the invite reaches no device',
    ({ signaling }) => signaling.invite.mockResolvedValue(-1),
    { result: 'failed' },
  ],
  [
    'the other side has deactivated their identity',
    ({ signaling }) => signaling.invite.mockRejectedValue(new CodedError('ERR_DID_REVOKED', 'x')),
    { result: 'failed', lastError: 'peer_deactivated' },
  ],
  [
    'the other side takes no calls from this one',
    ({ signaling }) =>
      signaling.invite.mockRejectedValue(new CodedError('X', 'refused: ERR_CALL_NOT_ALLOWED')),
    { result: 'missed' },
  ],
])('a call ends when %s', async (_, breakIt, { result, lastError }) => {
  const call = setUpManager();
  breakIt(call);
  void call.manager.startCall(PEER, 'video');
  await call.flush(12_000);
  expect(call.manager.getState()).toMatchObject({ phase: 'idle' });
  expect(call.manager.getState().lastError).toBe(lastError);
  expect(call.records).toMatchObject([{ result, direction: 'outgoing', mediaType: 'video' }]);
});

test('the room is tried again, and the window until the server knows of the room', async () => {
  const call = setUpManager();
  call.media.connect.mockRejectedValueOnce(new Error('no route'));
  const early = new MeetingChannelError(ResultCode.RESULT_CODE_INVALID_STATE, 'not in the room');
  call.meetings.invite.mockRejectedValueOnce(early).mockRejectedValueOnce(early);
  void call.manager.startCall(PEER, 'audio');
  await call.flush(1000);
  expect(call.media.connect).toHaveBeenCalledTimes(2);
  expect(call.signaling.invite).toHaveBeenCalledOnce();
  expect(call.manager.getState().phase).toBe('calling');
});

test('a first call rings at last, however long its media package takes on a slow line', async () => {
  const call = setUpManager();
  const early = new MeetingChannelError(ResultCode.RESULT_CODE_INVALID_STATE, 'not in the room');
  const openWindow = call.meetings.invite.getMockImplementation() as () => Promise<never>;
  const isInRoom = () => Date.now() > START + 20_000;
  call.media.connect.mockImplementation(
    () => new Promise((resolve) => setTimeout(resolve, 20_000)),
  );
  call.meetings.invite.mockImplementation(() =>
    isInRoom() ? openWindow() : Promise.reject(early),
  );
  void call.manager.startCall(PEER, 'audio');
  await call.flush(21_000);
  expect(call.signaling.invite).toHaveBeenCalledOnce();
});

test('placing a call ends with the call, also while its invite is still on the way', async () => {
  const call = setUpManager();
  call.signaling.invite.mockImplementation(never);
  let isPlacing = true;
  const placing = call.manager.startCall(PEER, 'audio').finally(() => {
    isPlacing = false;
  });
  await call.flush(100);
  expect(call.signaling.invite).toHaveBeenCalledOnce();
  expect(isPlacing).toBe(true);

  await call.manager.hangup(call.manager.getState().meetingId);
  await placing;
  expect(call.manager.getState().phase).toBe('idle');
});

test('every attempt to enter the room gets the keys of both, and of the devices in it', async () => {
  const call = setUpManager();
  const keys: string[][] = [];
  let tellIdentities = (_identities: string[]) => {};
  call.media.onParticipantIdentities.mockImplementation((listener) => {
    tellIdentities = listener;
    return () => {};
  });
  call.media.connect.mockImplementation(async ({ onKeyProvider }) => {
    const given: string[] = [];
    keys.push(given);
    const keyProvider = { setKey: async (identity: string) => void given.push(identity) };
    await onKeyProvider(keyProvider, `${ME}#01`);
    tellIdentities([PEER, `${PEER}#02`, `did:zq:${'3'.repeat(32)}#03`]);
    if (keys.length === 1) throw new Error('no route');
  });
  void call.manager.startCall(PEER, 'audio');
  await call.flush(1000);
  const all = [`${ME}#01`, PEER, `${PEER}#02`];
  expect(keys).toEqual([all, all]);
});

test('hanging up while the media server is looked up leaves nothing behind', async () => {
  const call = setUpManager();
  let found = () => {};
  call.media.locate.mockReturnValue(
    new Promise((resolve) => {
      found = () => resolve({ wsUrl: 'w', apiUrl: 'a', peerId: 'p' });
    }),
  );
  void call.manager.startCall(PEER, 'audio');
  await call.flush();
  await call.manager.hangup(call.manager.getState().meetingId);
  found();
  await call.flush(1000);
  expect(call.meetings.open).not.toHaveBeenCalled();
  expect(call.records).toMatchObject([{ result: 'canceled' }]);
});

test('no second call starts, nor one beside a group meeting', async () => {
  const call = setUpManager();
  call.state.isInMeeting = true;
  await call.manager.startCall(PEER, 'audio');
  expect(call.phases).toEqual([]);

  call.state.isInMeeting = false;
  await call.talk();
  await call.manager.startCall(PEER, 'audio');
  expect(call.media.locate).toHaveBeenCalledOnce();
});

test.each([
  ['END_REASON_CANCELED', 'canceled'],
  ['END_REASON_REJECTED', 'rejected'],
  ['END_REASON_BUSY', 'busy'],
  ['END_REASON_TIMEOUT', 'missed'],
  ['END_REASON_FAILED', 'failed'],
] as const)('a meeting that ends with %s makes the call "%s"', async (reason, result) => {
  const call = setUpManager();
  void call.manager.startCall(PEER, 'audio');
  await call.flush();
  await call.tell({ state: MEETING_STATE_ENDED, endReason: EndReason[reason] });
  expect(call.records).toMatchObject([{ result }]);
  expect(call.manager.getState().phase).toBe('idle');
});

test('a connected call that is cut tells the user so', async () => {
  const call = setUpManager();
  await call.talk();
  await call.flush(2000);
  await call.tell(null);
  expect(call.records).toMatchObject([{ result: 'answered', durationMs: 2000 }]);
  expect(call.notices).toEqual(['通话已中断']);
});

test('nobody answers', async () => {
  const caller = setUpManager();
  void caller.manager.startCall(PEER, 'audio');
  await caller.flush(60_500);
  // After the ringing time, the caller still waits a little, because the server may accept an
  // answer that was given in time.
  expect(caller.manager.getState().phase).toBe('calling');
  await caller.flush(5000);
  expect(caller.records).toMatchObject([{ result: 'missed' }]);

  const callee = setUpManager();
  await callee.ring();
  await callee.flush(60_000);
  expect(callee.records).toMatchObject([{ result: 'missed', direction: 'incoming' }]);
  expect(callee.records[0]?.handled).toBeUndefined();
});

test('a call whose sound never comes ends after a minute', async () => {
  const call = setUpManager();
  call.media.waitForAudio.mockImplementation(never);
  await call.talk();
  await call.flush(60_000);
  expect(call.manager.getState()).toMatchObject({ phase: 'idle', lastError: 'connect_timeout' });
  expect(call.records).toMatchObject([{ result: 'failed' }]);
});

test('a call that the other side leaves before any sound has failed', async () => {
  const call = setUpManager();
  call.media.waitForAudio.mockImplementation(never);
  await call.talk();
  const endReason = EndReason.END_REASON_HANGUP;
  await call.tell({ state: MEETING_STATE_ENDED, endedAtMs: BigInt(START + 9000), endReason });
  expect(call.records).toMatchObject([{ result: 'failed' }]);
});

test.each<[string, Parameters<typeof inviteOf>[1], (string | undefined)[]]>([
  ['with half a secret', { mms: new Uint8Array(16) }, []],
  [
    'that rings longer than others',
    { inviteWindow: { ...windowFrom(START), deadlineMs: BigInt(START + 90_000) } },
    [],
  ],
  ['that comes too late', { inviteWindow: windowFrom(START - 61_000) }, ['missed']],
  ['of another meeting instance', { instanceId: new Uint8Array(16) }, ['failed']],
  ['with a window that the meeting has not', { inviteWindow: windowFrom(START - 5) }, ['failed']],
])('an invite %s does not ring', async (_, fields, results) => {
  const call = setUpManager();
  await call.ring(inviteOf(MEETING, fields));
  expect(call.phases).toEqual([]);
  expect(call.records.map(({ result }) => result)).toEqual(results);
});

test('an invite of somebody who may not call leaves no trace', async () => {
  const call = setUpManager();
  call.state.isGated = true;
  await call.ring();
  expect([call.steps, call.records, call.phases]).toEqual([[], [], []]);
});

test('an invite to a meeting that is over takes over how it ended', async () => {
  const call = setUpManager();
  await call.meetings.open(MEETING, PEER, '', '', false);
  await call.tell(
    { state: MEETING_STATE_ENDED, endReason: EndReason.END_REASON_CANCELED },
    MEETING,
  );
  await call.ring();
  expect(call.records).toMatchObject([{ result: 'canceled', direction: 'incoming' }]);
});

test('a second call is told "busy", and the first goes on', async () => {
  const call = setUpManager();
  await call.talk();
  await call.ring();
  expect(call.steps.slice(-2)).toEqual(['busy', 'close']);
  expect(call.records).toMatchObject([{ result: 'busy', meetingId: MEETING }]);
  expect(call.manager.getState().phase).toBe('connected');
});

test('whoever was accepted on a notification comes before a call that is quicker', async () => {
  const call = setUpManager();
  call.state.hasAcceptedAnother = true;
  await call.ring();
  expect(call.phases).toEqual([]);
  expect(call.records).toMatchObject([{ result: 'busy' }]);
});

test('an invite whose server is dead holds up neither the call nor other invites', async () => {
  const call = setUpManager();
  call.meetings.open.mockImplementationOnce(never);
  await call.ring(inviteOf(OTHER_MEETING));
  await call.ring();
  expect(call.manager.getState()).toMatchObject({ phase: 'ringing', meetingId: MEETING });
});

test('of many invites to a dead server, a few of each caller are checked', async () => {
  const call = setUpManager();
  call.meetings.open.mockImplementation(never);
  for (let n = 1; n <= 10; n += 1) await call.ring(inviteOf(`meeting ${n}`));
  expect(call.meetings.open).toHaveBeenCalledTimes(3);
  expect(call.records).toMatchObject(Array(7).fill({ result: 'missed', peerDid: PEER }));
  await call.ring({ ...inviteOf(), peerDid: canonicalDid('7'.repeat(32)) });
  expect(call.meetings.open).toHaveBeenCalledTimes(4);
});

test('an invite that the journal cannot take is refused alone', async () => {
  const call = setUpManager();
  await call.talk();
  call.recovery.track.mockRejectedValueOnce(new Error('disk full'));
  await call.ring();
  expect(call.records).toMatchObject([{ result: 'failed', meetingId: MEETING }]);
  expect(call.manager.getState().phase).toBe('connected');
});

test('a call that ends while its invite is looked at does not ring', async () => {
  const call = setUpManager();
  call.meetings.open.mockImplementationOnce(async () => {
    throw new MeetingChannelError(ResultCode.RESULT_CODE_BUSY, 'busy');
  });
  await call.ring();
  expect(call.records).toMatchObject([{ result: 'busy' }]);

  const other = setUpManager();
  const opened = await other.meetings.open(MEETING, PEER, '', '', false);
  let resume = () => {};
  other.meetings.open.mockReturnValueOnce(
    new Promise((resolve) => {
      resume = () => resolve(opened);
    }),
  );
  await other.ring();
  await other.manager.onSignal({ ...inviteOf(), type: 'call.missed' });
  resume();
  await other.flush();
  expect(other.phases).toEqual([]);
  expect(other.records).toMatchObject([{ result: 'missed' }]);
});

test('another device of this account answers', async () => {
  const call = setUpManager();
  await call.ring();
  const answeredBy = { did: ME, deviceId: OTHER_DEVICE };
  await call.tell({ state: MEETING_STATE_ACTIVE, answeredBy });
  expect(call.records).toMatchObject([{ result: 'answered_elsewhere' }]);
  expect(call.records[0]?.handled).toBeUndefined();
});

const SOMEBODY = { did: `did:zq:${'9'.repeat(32)}`, deviceId: MY_DEVICE };
const ACTIVE = { state: MEETING_STATE_ACTIVE };

/** A server or a message may end a call that rings. Only the user's tap answers it. */
test.each<[string, (call: ReturnType<typeof setUpManager>) => Promise<unknown>]>([
  [
    'the server says that this device has answered',
    ({ tell }) => tell({ ...ACTIVE, answeredBy: { did: ME, deviceId: MY_DEVICE } }),
  ],
  ['the server says that both are talking', ({ tell }) => tell({ ...ACTIVE, connectedAtMs: 5n })],
  ['the server names another caller', ({ tell }) => tell({ creator: SOMEBODY })],
  ['the server says that somebody answered', ({ tell }) => tell({ answeredBy: SOMEBODY })],
  [
    'a message says that the user has answered',
    ({ manager }) => manager.onSignal({ ...inviteOf(), type: 'call.accept', fromSelf: true }),
  ],
  ['the invite comes again', ({ manager }) => manager.onSignal(inviteOf())],
])('nothing is answered, and nobody else is named, when %s', async (_, say) => {
  const call = setUpManager();
  await call.ring();
  await say(call);
  await call.flush(1000);
  const { phase, peerDid } = call.manager.getState();
  expect(['ringing PEER', 'idle ']).toContain(`${phase} ${peerDid === PEER ? 'PEER' : peerDid}`);
  expect([call.media.connect, call.media.openAudio].flatMap(({ mock }) => mock.calls)).toEqual([]);
  expect(call.steps).not.toContain('devices');
});

test.each([
  [ResultCode.RESULT_CODE_ANSWERED_ELSEWHERE, 'answered_elsewhere'],
  [ResultCode.RESULT_CODE_INVITE_EXPIRED, 'failed'],
])('an answer refused with %s ends as "%s"', async (code, result) => {
  const call = setUpManager();
  await call.ring();
  call.meetings.signal.mockRejectedValueOnce(new MeetingChannelError(code, 'no'));
  await call.manager.accept(MEETING);
  expect(call.records).toMatchObject([{ result, handled: true }]);
});

test.each([
  ['outlasts a room that is away for some seconds', 4000, { phase: 'connected' }],
  ['ends when its room stays away', 60_000, { phase: 'idle', lastError: 'sfu_unreachable' }],
])('an answered call %s', async (_, awayMs, state) => {
  const call = setUpManager();
  call.media.connect.mockImplementation(async () => {
    if (Date.now() < START + awayMs) throw new Error('no route');
  });
  await call.ring();
  await call.manager.accept(MEETING);
  await call.flush(12_000);
  expect(call.manager.getState()).toMatchObject(state);
});

test('a call that was answered goes on, whatever the relay says of its invitation', async () => {
  const call = setUpManager();
  const receipt = createDeferred<number>();
  call.signaling.invite.mockReturnValue(receipt.promise);
  await call.talk();
  expect(call.manager.getState().phase).toBe('connected');
  receipt.reject(new Error('no receipt'));
  await call.flush();
  expect(call.manager.getState().phase).toBe('connected');
});

test('whoever calls with the meeting that this device is in gets no way into it', async () => {
  const call = setUpManager();
  call.state.knownMeeting = MEETING;
  await call.ring();
  expect(call.steps).toEqual([]);
  expect(call.recovery.track).not.toHaveBeenCalled();
});

test('whether an uncertain answer has arrived, the meeting tells', async () => {
  const call = setUpManager();
  await call.ring();
  call.meetings.signal.mockRejectedValueOnce(new MeetingChannelError('TIMEOUT', 'unknown'));
  await call.manager.accept(MEETING);
  expect(call.manager.getState().phase).toBe('connecting');
  await call.tell({
    state: MEETING_STATE_ACTIVE,
    answeredBy: { did: ME, deviceId: MY_DEVICE },
  });
  expect(call.manager.getState().phase).toBe('connected');
});

test('a tap in time counts though the user is asked for the microphone first', async () => {
  const call = setUpManager();
  await call.ring();
  await call.flush(59_000);
  expect(call.manager.captureAcceptClick(MEETING)).toBe(true);
  await call.flush(3000);
  expect(call.manager.markAccepting(MEETING, 'banner')).toBe(true);
  await call.manager.accept(MEETING);
  expect(call.meetings.signal).toHaveBeenLastCalledWith(MEETING, expect.anything(), START + 59_000);
});

test('after a failed attempt to answer it rings for what is left of the minute', async () => {
  const call = setUpManager();
  await call.ring();
  await call.flush(50_000);
  call.manager.captureAcceptClick(MEETING);
  call.manager.markAccepting(MEETING, 'in-app');
  expect(call.manager.markAcceptFailed(MEETING)).toBe(true);
  expect(call.manager.getState()).toMatchObject({ phase: 'ringing' });
  expect(call.manager.getState().accepting).toBeUndefined();
  await call.flush(10_000);
  expect(call.records).toMatchObject([{ result: 'missed' }]);
});

test('a call is declined', async () => {
  const call = setUpManager();
  await call.ring();
  await call.manager.reject(MEETING);
  expect(call.steps.slice(-2)).toEqual(['reject', 'close']);
  expect(call.records).toMatchObject([{ result: 'rejected' }]);
});

test('messages tell of calls that this device missed, once each', async () => {
  const call = setUpManager();
  // The invite was sent an hour ago, while the callee's app was closed.
  const ts = START - 3_600_000;
  const invite = inviteOf(MEETING, { ts });
  const missed = { ...invite, type: 'call.missed', notificationRef: 'ref' } as const;
  await call.manager.onSignal(missed);
  await call.manager.onSignal(missed);
  await call.manager.onSignal({ ...inviteOf(OTHER_MEETING), fromSelf: true });
  const talked = { ...inviteOf(OTHER_MEETING, { durationMs: 7000 }), type: 'call.hangup' } as const;
  await call.manager.onSignal(talked);
  expect(call.records).toMatchObject([
    { result: 'missed', direction: 'incoming', notificationRef: 'ref', ts },
    { result: 'answered', direction: 'outgoing', durationMs: 7000 },
  ]);
});

test('the end that the other side has told ends the call here', async () => {
  const call = setUpManager();
  await call.ring();
  const terminal = CallTerminal.fromPartial({ result: CallResult.CALL_RESULT_CANCELED });
  await call.manager.onSignal({
    ...inviteOf(MEETING, { terminal } as object),
    type: 'call.hangup',
  });
  expect(call.records).toMatchObject([{ result: 'canceled' }]);
});

test('nobody but the other side can end the call by a message', async () => {
  const call = setUpManager();
  await call.talk();
  const { meetingId } = call.manager.getState();
  const hangup = { ...inviteOf(meetingId), type: 'call.hangup' } as const;
  await call.manager.onSignal({ ...hangup, peerDid: canonicalDid('3'.repeat(32)) });
  expect(call.manager.getState().phase).toBe('connected');
  await call.manager.onSignal(hangup);
  expect(call.manager.getState().phase).toBe('idle');
});

test('what fails on the way out does not keep the phone busy', async () => {
  const call = setUpManager();
  await call.talk();
  const broken = () => Promise.reject(new Error('broken'));
  call.recovery.local.mockImplementation(broken);
  call.media.disconnect.mockImplementation(broken);
  call.meetings.close.mockImplementation(broken);
  call.media.silenceAudio.mockImplementation(() => {
    throw new Error('broken');
  });
  await call.manager.hangup(call.manager.getState().meetingId);
  expect(call.manager.getState().phase).toBe('idle');
  expect(call.records).toHaveLength(1);
});

test('for another account the call is dropped without a record', async () => {
  const call = setUpManager();
  await call.talk();
  const { meetingId } = call.manager.getState();
  let resume = () => {};
  call.recovery.track.mockReturnValueOnce(
    new Promise((resolve) => {
      resume = resolve;
    }),
  );
  const invited = call.ring();
  call.manager.reset();
  resume();
  await invited;
  await call.flush(60_000);
  expect(call.media.silenceAudio).toHaveBeenCalledWith(meetingId);
  expect(call.phases.slice(3)).toEqual(['idle']);
  expect(call.records).toEqual([]);
  expect(call.steps.at(-1)).toBe('close');
});
