import { randomBytes } from 'node:crypto';
import { expect, test, vi } from 'vitest';
import { createDeferred } from '@/lib/deferred';
import { canonicalDid, type Did } from '@/lib/did';
import { MeetingChannelError, type MeetingErrorCode } from '@/services/meeting/meeting-error';
import {
  type ClientFrame,
  CtrlAction,
  InviteWindow,
  MeetingState,
  ResultCode,
  ServerFrame,
  Snapshot,
} from '@/services/wire/gen/signal-v1-meeting';
import { createGroupMeetingSession, type GroupMeetingSessionPorts } from './group-meeting-session';

const [ANN, BEN] = ['a', 'b'].map((digit) => canonicalDid(digit.repeat(32))) as [Did, Did];
const device = (did: Did, id: number) => ({ did, deviceId: new Uint8Array(16).fill(id) });
const SELF = device(ANN, 1);

const WINDOW = InviteWindow.create({
  inviteId: new Uint8Array(16).fill(9),
  inviter: device(BEN, 3),
  startedAtMs: 1000n,
  deadlineMs: 2000n,
  acceptUntilMs: 2500n,
});

type Answer = MeetingErrorCode | (() => void);

/**
 * Creates a session. Its requests fail, in turn, with the error codes in `answers`. Where that has
 * a function or ends, they succeed.
 */
function setUp(...answers: Answer[]) {
  const snapshot = Snapshot.create({ meetingId: 'm', state: MeetingState.MEETING_STATE_ACTIVE });
  const sent: Partial<ClientFrame>[] = [];
  const channel = {
    getSnapshot: () => snapshot,
    getStatus: () => 'ready',
    open: vi.fn(async () => snapshot),
    sync: vi.fn(async () => snapshot),
    serverNow: vi.fn(() => 1500),
    operation: () => ({ instanceId: new Uint8Array(16), requestId: randomBytes(16) }),
    async request(frame: Partial<ClientFrame>) {
      sent.push(frame);
      const answer = answers.shift();
      if (typeof answer === 'function') answer();
      else if (answer !== undefined) throw new MeetingChannelError(answer, 'no');
      return ServerFrame.fromPartial({ result: { invite: frame.startInvite && WINDOW } });
    },
  };
  const sleep = vi.fn(async () => {});
  const session = createGroupMeetingSession({
    runtime: { channel } as unknown as GroupMeetingSessionPorts['runtime'],
    self: SELF,
    codec: {
      seal: async () => new Uint8Array(1),
    } as unknown as GroupMeetingSessionPorts['codec'],
    sleep,
  });
  const join = (member = SELF) => {
    snapshot.mediaMembers.push({ device: member, connected: true, publishAllowed: true });
  };
  return { session, channel, snapshot, sent, sleep, join };
}

const {
  RESULT_CODE_INVALID_STATE: TOO_EARLY,
  RESULT_CODE_NOT_HOST: NOT_HOST,
  RESULT_CODE_NOT_ELIGIBLE: NOT_ELIGIBLE,
} = ResultCode;
const { CTRL_ACTION_MUTE: MUTE, CTRL_ACTION_UNMUTE: UNMUTE } = CtrlAction;

test('an invitation waits for the picture of the host, and for nothing else', async () => {
  const { session, sent, sleep } = setUp(TOO_EARLY, TOO_EARLY);
  expect(await session.invite(BEN)).toEqual(WINDOW);
  expect(sleep).toHaveBeenCalledTimes(2);
  expect(new Set(sent).size).toBe(1);

  const late = setUp(...Array<Answer>(16).fill(TOO_EARLY));
  await expect(late.session.invite(BEN)).rejects.toMatchObject({ code: TOO_EARLY });
  expect(late.sleep).toHaveBeenCalledTimes(15);
  const lost = setUp('DISCONNECTED');
  await expect(lost.session.invite(BEN)).rejects.toMatchObject({ code: 'DISCONNECTED' });
  expect(lost.sent).toHaveLength(1);
});

test('joins once, within the time of the invitation', async () => {
  const { session, sent } = setUp();
  await expect(session.join(WINDOW, 999)).rejects.toThrow('group invitation expired');
  await expect(session.join(WINDOW, 2001)).rejects.toThrow('group invitation expired');
  expect(sent).toEqual([]);
  await Promise.all([session.join(WINDOW, 2000), session.join(WINDOW, 2000)]);
  await session.join(WINDOW, 1);
  expect(sent).toHaveLength(1);
  expect(sent[0]?.signal).toMatchObject({ inviteId: WINDOW.inviteId, clickedAtMs: 2000n });

  const member = setUp();
  member.join();
  await member.session.join(WINDOW, 0);
  expect(member.sent).toEqual([]);
});

test('has joined, even if the server answers before it names the new member', async () => {
  const { session, channel, snapshot, join } = setUp();
  channel.sync.mockImplementation(async () => {
    join();
    return snapshot;
  });
  await session.join(WINDOW, 1500);
  expect(session.ownMember()).toBeDefined();
});

test('a lost answer to a join is looked up before it is sent again', async () => {
  const landed = setUp('DISCONNECTED');
  landed.channel.sync.mockImplementation(async () => {
    landed.join();
    return landed.snapshot;
  });
  await landed.session.join(WINDOW, 1500);
  expect(landed.sent).toHaveLength(1);

  const elsewhere = setUp('TIMEOUT');
  elsewhere.join(device(ANN, 2));
  await expect(elsewhere.session.join(WINDOW, 1500)).rejects.toThrow('answered elsewhere');

  const late = setUp('TIMEOUT');
  late.channel.serverNow.mockReturnValue(2501);
  await expect(late.session.join(WINDOW, 1500)).rejects.toMatchObject({ code: 'TIMEOUT' });
  expect(late.sent).toHaveLength(1);

  const twice = setUp('TIMEOUT', 'TIMEOUT', NOT_ELIGIBLE);
  await expect(twice.session.join(WINDOW, 1500)).rejects.toMatchObject({ code: 'TIMEOUT' });
  await expect(twice.session.join(WINDOW, 1500)).rejects.toMatchObject({ code: NOT_ELIGIBLE });
  await twice.session.join(WINDOW, 1500);
  expect(new Set(twice.sent.slice(0, 3)).size).toBe(1);
  expect(twice.sent[3]).not.toBe(twice.sent[0]);
});

test('a control whose end is unknown is repeated as it was, a refused one anew', async () => {
  const { session, sent } = setUp('TIMEOUT', () => {}, NOT_HOST);
  const mute = session.control(MUTE, BEN);
  expect(session.control(MUTE, BEN)).toBe(mute);
  await expect(mute).rejects.toMatchObject({ code: 'TIMEOUT' });
  await session.control(MUTE, BEN);
  expect(sent[1]).toBe(sent[0]);
  await expect(session.control(MUTE, BEN)).rejects.toMatchObject({ code: NOT_HOST });
  await session.control(MUTE, BEN);
  expect(new Set(sent).size).toBe(3);
});

test.each([
  ['unmuted', (session: ReturnType<typeof setUp>['session']) => session.control(UNMUTE, BEN)],
  ['invited', (session: ReturnType<typeof setUp>['session']) => session.invite(BEN)],
])(
  'muting somebody who was %s since is a new request, or it would do nothing',
  async (_name, change) => {
    const { session, sent } = setUp('TIMEOUT');
    await expect(session.control(MUTE, BEN)).rejects.toThrow();
    await change(session);
    await session.control(MUTE, BEN);
    expect(sent[2]?.ctrl?.operation).not.toEqual(sent[0]?.ctrl?.operation);
  },
);

test('leaves a meeting that runs, with one request however often', async () => {
  const { session, snapshot, sent } = setUp('TIMEOUT');
  await expect(session.leave()).rejects.toThrow();
  await session.leave();
  expect(sent).toHaveLength(2);
  expect(sent[1]).toBe(sent[0]);
  snapshot.state = MeetingState.MEETING_STATE_ENDED;
  await session.leave();
  expect(sent).toHaveLength(2);
});

test('whoever leaves without a connection has left once it is back', async () => {
  const { session, channel, snapshot, sent } = setUp();
  const back = createDeferred<Snapshot>();
  channel.open.mockReturnValueOnce(back.promise);
  const leaving = session.leave();
  expect(sent).toEqual([]);
  back.resolve(snapshot);
  await leaving;
  expect(sent).toHaveLength(1);
});

test('knows its own devices', () => {
  const { session, join } = setUp();
  expect([session.ownMember(), session.otherDeviceJoined()]).toEqual([undefined, false]);
  join(device(ANN, 2));
  join(device(BEN, 1));
  expect([session.ownMember(), session.otherDeviceJoined()]).toEqual([undefined, true]);
  join();
  expect(session.ownMember()?.device).toEqual(SELF);
});
