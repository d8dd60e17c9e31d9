import { randomBytes } from 'node:crypto';
import { hexToBytes } from '@noble/hashes/utils.js';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createDeferred } from '@/lib/deferred';
import { bodyOf, canonicalDid, type Did } from '@/lib/did';
import { createListeners } from '@/lib/listeners';
import { NOBODY } from '@/lib/received-values';
import type { CallSignalEvent } from '@/services/call/runtime/ringing-invite';
import { createServerChecks } from '@/services/call/signals/create-server-checks';
import { createIncomingCallHints } from '@/services/call/signals/incoming-call-hints';
import { createMeetingAnswers } from '@/services/call/signals/meeting-answers';
import { createConferenceStore } from '@/services/conference/conference-store';
import type {
  ConferenceSession,
  ConferenceSessionRequest,
} from '@/services/conference/sessions/conference-session';
import type { UnfinishedMeeting } from '@/services/conference/unfinished-meeting';
import { MeetingChannelError } from '@/services/meeting/meeting-error';
import type { memberIn } from '@/services/relay/groups/group-members';
import {
  InviteWindow,
  MeetingState,
  ResultCode,
  Snapshot,
} from '@/services/wire/gen/signal-v1-meeting';
import { createConferenceAdmissions } from './conference-admissions';
import { createConferenceInvites } from './create-pending-conference-invites';
import type { GroupMeetingInvite } from './group-invites';

const didOf = (digit: string) => canonicalDid(digit.repeat(32));
const [SELF, ANN, HOST] = [didOf('a'), didOf('b'), didOf('c')];
const START = 1_800_000_000_000;
const DEADLINE = START + 60_000;

beforeEach(() => void vi.useFakeTimers({ now: START }));
afterEach(() => void vi.useRealTimers());

/** A meeting to which Ann invites, as its server describes it. */
function meet(meetingId: string, changes: Partial<GroupMeetingInvite> = {}) {
  const window = InviteWindow.create({
    inviteId: randomBytes(16),
    inviter: { did: ANN, deviceId: randomBytes(16) },
    inviteeDids: [SELF],
    startedAtMs: BigInt(START),
    deadlineMs: BigInt(DEADLINE),
    acceptUntilMs: BigInt(DEADLINE + 5000),
  });
  const snapshot = Snapshot.create({
    meetingId,
    instanceId: randomBytes(16),
    ownerDid: HOST,
    state: MeetingState.MEETING_STATE_ACTIVE,
    invitations: [window],
  });
  const watchers = new Set<() => void>();
  const subscribe = (watcher: () => void) => {
    watchers.add(watcher);
    return () => watchers.delete(watcher);
  };
  const joined = { elsewhere: false, here: undefined };
  const session = {
    channel: {
      ...{ subscribe, subscribeStatus: subscribe },
      getSnapshot: () => snapshot,
      getStatus: () => 'ready',
      serverNow: Date.now,
    },
    otherDeviceJoined: () => joined.elsewhere,
    ownMember: () => joined.here,
    leave: vi.fn(async () => {}),
  };
  const invite: GroupMeetingInvite = {
    ...{ meetingId, mediaType: 'video', generation: 0, hostDid: ANN, ts: 1 },
    ...{ sfuWsUrl: 'wss://sfu', sfuPeerId: 'sfu', sfuApiUrl: 'https://sfu/sfu/v1' },
    mms: randomBytes(32),
    instanceId: snapshot.instanceId,
    inviteWindow: window,
    ...changes,
  };
  const conference = { session } as unknown as ConferenceSession;
  return {
    ...{ invite, snapshot, joined, watchers, conference },
    open: vi.fn(async () => conference),
    tell: () => {
      for (const watcher of [...watchers]) watcher();
    },
  };
}

type Meeting = ReturnType<typeof meet>;

const leftMeeting = ({ invite }: Meeting) => ({ invite, originGroupId: 'group', inviterDid: ANN });

/** What the notification of the invites has said. */
const SAID = { media: 'video', callerDid: ANN, groupName: 'Walks' } as const;

const gone = new MeetingChannelError(ResultCode.RESULT_CODE_NOT_FOUND, 'gone');

type Place = Pick<ConferenceSessionRequest, 'meetingId' | 'apiUrl'>;
const PLACE = expect.objectContaining({ meetingId: 'first', apiUrl: 'https://sfu/sfu/v1' });

async function setUp({ wasReloaded = true } = {}) {
  const stored = new Map<string, unknown>();
  const admissions = createConferenceAdmissions({
    kvGet: vi.fn(async (key: string) => stored.get(key)),
    kvSet: async (key, value) => void stored.set(key, value),
  });
  const meetings = new Set<Meeting>();
  const sessions = {
    openConferenceSession: vi.fn(
      async ({ meetingId, apiUrl }: Place): Promise<ConferenceSession> => {
        const meeting = [...meetings].find(
          ({ invite }) => invite.meetingId === meetingId && invite.sfuApiUrl === apiUrl,
        );
        if (!meeting) throw new MeetingChannelError(ResultCode.RESULT_CODE_ENDED, 'over');
        return meeting.open();
      },
    ),
    closeConferenceSession: vi.fn(async (_meeting: Place, _expected?: ConferenceSession) => {}),
    closeAllConferenceSessions: vi.fn(async () => {}),
  };
  const conference = createConferenceStore({ pushLog() {}, serverTimeNow: Date.now });
  const hints = createIncomingCallHints({ now: Date.now });
  const call = { phase: 'idle' };
  const makeWayForMeeting = vi.fn(async () => {});
  const resumeMeeting = vi.fn<UnfinishedMeeting['resumeMeeting']>(async () => {});
  const isBlocked = vi.fn((_did: string) => false);
  const contacts = createListeners('');
  const people = { mayCall: true, isMyGroup: true, isPrivate: false, isUnasked: false };
  const members: Parameters<typeof memberIn>[0][number][] = [];
  const refreshGroup = vi.fn(async () => {});
  const callEventIngress = {
    noteMeetingEnded: vi.fn(async (_did: string, _meetingId: string) => {}),
    noteVerifiedGroupInvite: vi.fn(async () => {}),
  };
  const joinGroupMeeting = vi.fn();
  const control = { bindConference: vi.fn(), sendConferenceLeave: vi.fn(async () => {}) };
  let listener: ((event: CallSignalEvent) => void) | null = null;
  const ringing = new Map<string, CallSignalEvent>();
  const invites = createConferenceInvites({
    ...{ admissions, conference, control, hints, isBlocked, sessions, wasReloaded },
    subscribeContacts: contacts.add,
    ...createServerChecks(() => false),
    mayCall: async () => people.mayCall,
    isMyGroup: (groupId) => groupId !== '' && people.isMyGroup,
    isPrivateGroup: async () => people.isPrivate,
    isUnaskedGroup: async () => people.isUnasked,
    isAccountLoaded: async () => true,
    openRingingInvite: () => ({
      keep: (event) => void ringing.set(event.signal.meetingId, event),
      forget: (meetingId) => void ringing.delete(meetingId),
      restore: async () => null,
    }),
    getGroupMembers: () => [...members],
    groupNameOf: (groupId) => (groupId ? 'Walks' : undefined),
    refreshGroup,
    serverTimeNow: Date.now,
    answers: createMeetingAnswers(),
    sameCallRef: (a, b) => a === b,
    loadCall: async () => ({
      currentCallState: () => call as never,
      callActions: { makeWayForMeeting },
    }),
    loadIngress: async () => ({ callEventIngress }),
    loadJoin: async () => ({ joinGroupMeeting }),
    loadLifecycle: async () => ({
      installConferenceLifecycle() {},
      unfinishedMeeting: { resumeMeeting },
    }),
    loadRuntime: async () => ({
      installMeetingListener(onInvite) {
        listener = onInvite;
      },
      uninstallMeetingListener() {
        listener = null;
      },
    }),
    setMeetingEndedNotifier() {},
  });
  await invites.bindConferenceAccount(SELF);

  /** Delivers the meeting's invite over the relay. */
  async function receive(meeting: Meeting, sender = ANN): Promise<void> {
    meetings.add(meeting);
    const { mediaType, hostDid, ...signal } = meeting.invite;
    listener?.({
      ...{ type: 'call.group_invite', mediaType, peerDid: sender, fromSelf: false },
      signal: { ...signal, groupId: 'group', hostDid: hexToBytes(bodyOf(hostDid)) },
    });
    await vi.advanceTimersByTimeAsync(0);
  }
  const see = (meetingId: string, seededFromInvite: boolean) =>
    conference.beginConference(meetingId, 0, {} as never, NOBODY, '', { seededFromInvite });
  const withdrawn = () => callEventIngress.noteMeetingEnded.mock.calls;

  return {
    ...{ ...invites, admissions, call, conference, control, hints, joinGroupMeeting, meetings },
    ...{ isBlocked, makeWayForMeeting, members, people, refreshGroup, resumeMeeting },
    ...{ receive, ringing, see, sessions, stored, withdrawn },
    isListening: () => listener !== null,
    block(did: Did): void {
      isBlocked.mockImplementation((other) => other === did);
      contacts.tell();
    },
  };
}

test('an invite rings once its meeting has confirmed it, up to its deadline', async () => {
  const phone = await setUp();
  const meeting = meet('first');
  await phone.receive(meeting);
  const record = phone.pendingInvite();
  expect(record).toMatchObject({
    ...{ originGroupId: 'group', inviterDid: ANN, autoJoin: false },
    invite: { meetingId: 'first', hostDid: ANN, ts: START },
  });
  await phone.receive(meeting);
  await phone.receive(meet('first', { sfuApiUrl: 'https://false/sfu/v1' }));
  expect(phone.pendingInvite()).toBe(record);
  expect(phone.sessions.openConferenceSession).toHaveBeenCalledOnce();
  expect([...phone.ringing.keys()]).toEqual(['first']);

  vi.advanceTimersByTime(60_000);
  expect(record && phone.conferenceInviteRinging(record, Date.now())).toBe(true);
  vi.advanceTimersByTime(1);
  expect(phone.pendingInvite()).toBeNull();
  expect([meeting.watchers.size, phone.ringing.size]).toEqual([0, 0]);
  expect(phone.sessions.closeConferenceSession).toHaveBeenCalledWith(PLACE);
});

test('an invite rings for a minute, whatever its server says', async () => {
  const phone = await setUp();
  const meeting = meet('first');
  for (const window of [meeting.invite.inviteWindow, ...meeting.snapshot.invitations]) {
    Object.assign(window ?? {}, { deadlineMs: BigInt(START + 86_400_000) });
  }
  await phone.receive(meeting);
  expect(phone.pendingInvite()).not.toBeNull();
  vi.advanceTimersByTime(60_001);
  expect(phone.pendingInvite()).toBeNull();
});

test('an invite stops ringing when the user blocks the inviter', async () => {
  const phone = await setUp();
  await phone.receive(meet('first'));
  phone.block(HOST);
  expect(phone.pendingInvite()).not.toBeNull();
  phone.block(ANN);
  expect(phone.pendingInvite()).toBeNull();
  expect(phone.ringing.size).toBe(0);
});

type Phone = Awaited<ReturnType<typeof setUp>>;

test.each<[string, (phone: Phone, meeting: Meeting) => unknown, { opened?: true; sender?: Did }]>([
  ['is too old', () => vi.advanceTimersByTime(60_001), {}],
  ['is for somebody else', (_, { invite }) => invite.inviteWindow?.inviteeDids.pop(), {}],
  ['is not from the inviter', () => {}, { sender: HOST }],
  ['comes from somebody blocked', ({ isBlocked }) => isBlocked.mockReturnValue(true), {}],
  [
    'comes from a stranger who may not call',
    ({ people }) => Object.assign(people, { mayCall: false, isMyGroup: false }),
    {},
  ],
  [
    'comes from a group in which a stranger has put the identity',
    ({ people }) => Object.assign(people, { mayCall: false, isUnasked: true }),
    {},
  ],
  [
    'comes from a stranger and names a private group',
    ({ people }) => Object.assign(people, { mayCall: false, isPrivate: true }),
    {},
  ],
  ['comes during a call', ({ call }) => Object.assign(call, { phase: 'connected' }), {}],
  ['comes during another meeting', ({ see }) => see('other', false), {}],
  ['calls the user its host', (_, { invite }) => Object.assign(invite, { hostDid: SELF }), {}],
  [
    'was declined on its banner',
    ({ hints }) => void hints.recordAction('first', 'reject', SAID),
    {},
  ],
  [
    'is none for its meeting',
    (_, { snapshot }) => Object.assign(snapshot, { invitations: [] }),
    { opened: true },
  ],
  [
    'is for an earlier meeting',
    (_, { snapshot }) => Object.assign(snapshot, { instanceId: randomBytes(16) }),
    { opened: true },
  ],
  [
    'was answered on another device',
    (_, { joined }) => Object.assign(joined, { elsewhere: true }),
    { opened: true },
  ],
])('an invite that %s does not ring', async (_name, change, { opened, sender }) => {
  const phone = await setUp();
  const meeting = meet('first');
  change(phone, meeting);
  await phone.receive(meeting, sender);
  expect(phone.pendingInvite()).toBeNull();
  const { openConferenceSession, closeConferenceSession } = phone.sessions;
  expect(openConferenceSession).toHaveBeenCalledTimes(opened ? 1 : 0);
  expect(closeConferenceSession).toHaveBeenCalledTimes(opened ? 1 : 0);
});

test('of many invites to a dead server, a few of each inviter are checked', async () => {
  const phone = await setUp();
  phone.sessions.openConferenceSession.mockReturnValue(new Promise(() => {}));
  for (let n = 1; n <= 10; n += 1) await phone.receive(meet(`meeting ${n}`));
  expect(phone.sessions.openConferenceSession).toHaveBeenCalledTimes(3);
});

test('a meeting that is over by now takes its banner down', async () => {
  const phone = await setUp();
  phone.sessions.openConferenceSession.mockRejectedValueOnce(gone);
  await phone.receive(meet('first'));
  expect(phone.withdrawn()).toEqual([[SELF, 'first']]);
});

test('who has said yes on the banner joins at once, unless that was long ago', async () => {
  const phone = await setUp();
  phone.hints.recordAction('first', 'accept', SAID);
  await phone.receive(meet('first'));
  const record = phone.pendingInvite();
  expect(record?.autoJoin).toBe(true);
  expect(record && phone.conferenceInviteRinging(record, Date.now())).toBe(false);
  vi.advanceTimersByTime(70_000);
  expect(phone.freshPendingInvite()).toBe(record);

  const other = await setUp();
  await other.receive(meet('second', { inviteWindow: undefined } as never));
  expect(other.pendingInvite()).toBeNull();
  other.hints.recordAction('third', 'accept', SAID, Date.now() - 60_001);
  other.noteInvite({
    invite: meet('third', { ts: Date.now(), inviteWindow: undefined } as never).invite,
    ...{ originGroupId: '', inviterDid: ANN },
  });
  expect(other.pendingInvite()?.autoJoin).toBe(false);
  other.clearInviteForEndedMeeting('any');
  expect(other.pendingInvite()).toBeNull();
});

test('another device answers while the invite rings', async () => {
  const phone = await setUp();
  const meeting = meet('first');
  await phone.receive(meeting);
  phone.see('first', true);
  const heard = vi.fn(() => [phone.pendingInvite(), phone.conferenceAnsweredElsewhere()]);
  phone.subscribePendingInvite(heard);
  meeting.joined.elsewhere = true;
  meeting.tell();
  const conference = expect.objectContaining({ meetingId: 'first' });
  expect(heard).toHaveReturnedWith([null, expect.objectContaining({ conference })]);
  expect(phone.conference.conferenceState().meetingId).toBe('');

  meeting.joined.elsewhere = false;
  await phone.receive(meeting);
  expect(phone.pendingInvite()).toBeNull();
  phone.clearConferenceAnsweredElsewhere('first');
  expect(phone.conferenceAnsweredElsewhere()).toBeNull();
});

test('the end of its meeting ends an invite', async () => {
  const phone = await setUp();
  const meeting = meet('first');
  await phone.receive(meeting);
  meeting.snapshot.state = MeetingState.MEETING_STATE_ENDED;
  meeting.tell();
  expect(phone.pendingInvite()).toBeNull();
});

test('nobody silences an invite by one to a meeting that does not exist', async () => {
  const phone = await setUp();
  await phone.receive(meet('first'));
  phone.sessions.openConferenceSession.mockRejectedValueOnce(new Error('no such server'));
  await phone.receive(meet('invented'));
  expect(phone.pendingInvite()?.invite.meetingId).toBe('first');
});

test.each<[string, (lie: Meeting, phone: Phone) => unknown]>([
  ['its server never answers', (lie) => lie.open.mockReturnValue(new Promise(() => {}))],
  ['its server does not know it', (lie) => lie.open.mockRejectedValue(gone)],
  ['its server says that another device has joined', ({ joined }) => (joined.elsewhere = true)],
  [
    'its sender is blocked',
    (_, phone) => phone.isBlocked.mockImplementation((did) => did === HOST),
  ],
])('a false invite to the same meeting does not hinder the true one: %s', async (_name, lieSo) => {
  const phone = await setUp();
  const [meeting, lie] = [meet('first'), meet('first', { sfuApiUrl: 'https://false/sfu/v1' })];
  for (const window of [lie.invite.inviteWindow, ...lie.snapshot.invitations]) {
    const inviter = { did: HOST, deviceId: meeting.snapshot.instanceId };
    Object.assign(window ?? {}, { inviter, inviteId: meeting.invite.inviteWindow?.inviteId });
  }
  lieSo(lie, phone);
  const trueServer = createDeferred<ConferenceSession>();
  meeting.open.mockReturnValue(trueServer.promise);

  await phone.receive(lie, HOST);
  const withdrawnBefore = [...phone.withdrawn()];
  await phone.receive(meeting);
  await phone.receive(lie, HOST);
  trueServer.resolve(meeting.conference);
  await vi.advanceTimersByTimeAsync(0);
  await phone.receive(lie, HOST);
  expect(phone.pendingInvite()?.inviterDid).toBe(ANN);
  expect(phone.withdrawn()).toEqual(withdrawnBefore);
  const { closeConferenceSession } = phone.sessions;
  expect(closeConferenceSession).not.toHaveBeenCalledWith(PLACE, meeting.conference);
});

test.each([
  ['active', 'group'],
  ['left', ''],
] as const)('the invite of a member who is %s rings in the name of "%s"', async (status, name) => {
  const phone = await setUp();
  phone.members.push(
    { memberRef: HOST, role: 'owner', status: 'active', muteUntil: 0 },
    { memberRef: ANN, role: 'member', status, muteUntil: 0 },
  );
  await phone.receive(meet('first'));
  expect(phone.pendingInvite()?.originGroupId).toBe(name);
});

test('the invite of somebody who has just joined the group rings where only contacts may call', async () => {
  const phone = await setUp();
  phone.people.mayCall = false;
  const member = { role: 'member', status: 'active', muteUntil: 0 } as const;
  phone.members.push({ ...member, memberRef: HOST });
  phone.refreshGroup.mockImplementation(async () => {
    phone.members.push({ ...member, memberRef: ANN });
  });
  await phone.receive(meet('first'));
  expect(phone.pendingInvite()?.originGroupId).toBe('group');
});

test('a stranger does not ring in the name of a group whose members a new phone has still to load', async () => {
  const phone = await setUp();
  phone.people.mayCall = false;
  phone.refreshGroup.mockImplementation(async () => {
    phone.members.push({ memberRef: HOST, role: 'owner', status: 'active', muteUntil: 0 });
  });
  await phone.receive(meet('first'));
  expect(phone.pendingInvite()).toBeNull();
});

test('a newer invite takes the place of one that nobody has answered', async () => {
  const phone = await setUp();
  await phone.receive(meet('first'));
  await phone.receive(meet('second'));
  expect(phone.pendingInvite()?.invite.meetingId).toBe('second');
  expect([...phone.ringing.keys()]).toEqual(['second']);
  phone.answerPendingConference();
  await phone.receive(meet('third'));
  expect(phone.pendingInvite()?.invite.meetingId).toBe('second');

  const twice = await setUp();
  const meeting = meet('first');
  await Promise.all([twice.receive(meeting), twice.receive(meeting)]);
  expect(twice.pendingInvite()?.invite.meetingId).toBe('first');
  expect(twice.sessions.closeConferenceSession).not.toHaveBeenCalled();
});

const distributor = { reinjectCurrent: vi.fn(async () => false) };
const RUNTIME = { distributor, signaling: {} };

test('joins with the time of the first answer, and the meeting is on', async () => {
  const phone = await setUp();
  const meeting = meet('first');
  await phone.receive(meeting);
  phone.see('first', true);
  phone.answerPendingConference();
  vi.advanceTimersByTime(61_000);
  phone.joinGroupMeeting.mockImplementation(async () => {
    expect(phone.makeWayForMeeting).toHaveBeenCalledOnce();
    return { runtime: RUNTIME };
  });
  // The user's tap was on an invite that has just gone.
  expect(await phone.joinPendingInvite('other')).toBe(false);
  const [first, again] = [phone.joinPendingInvite('first'), phone.joinPendingInvite('first')];
  expect([await first, await again]).toEqual([true, true]);

  expect(phone.joinGroupMeeting.mock.calls[0]?.[0]).toMatchObject({ answeredAtMs: START });
  expect(phone.pendingInvite()).toBeNull();
  expect(phone.conference.conferenceState()).toMatchObject({
    ...{ meetingId: 'first', seededFromInvite: false },
    sfu: { wsUrl: 'wss://sfu', peerId: 'sfu' },
  });
  expect(phone.control.bindConference).toHaveBeenCalledWith(RUNTIME);
  await expect(meeting.conference.keys?.()).rejects.toThrow('conference keys unavailable');
  expect(phone.sessions.closeConferenceSession).not.toHaveBeenCalled();
  const inviteId = Buffer.from(meeting.invite.inviteWindow?.inviteId ?? []).toString('hex');
  const key = `first ${inviteId} https://sfu/sfu/v1`;
  expect([...phone.stored]).toEqual([[`conference-consumed:v1:${SELF}`, [key]]]);

  // The phone's own call screen shows the running meeting, which another invite to it must not end.
  await phone.receive(meeting);
  phone.isBlocked.mockReturnValue(true);
  await phone.receive(meet('first'));
  expect(phone.withdrawn()).toEqual([]);
});

test.each<[string, () => unknown, boolean]>([
  ['whose answer is lost', () => new MeetingChannelError('TIMEOUT', 'lost'), true],
  [
    'that comes too late',
    () => new MeetingChannelError(ResultCode.RESULT_CODE_INVITE_EXPIRED, 'late'),
    false,
  ],
  [
    'that fails after the last moment',
    () => {
      vi.advanceTimersByTime(70_000);
      return new Error('offline');
    },
    false,
  ],
])('a join %s', async (_name, fail, isKept) => {
  const phone = await setUp();
  expect(await phone.joinPendingInvite('first')).toBe(false);
  await phone.receive(meet('first'));
  phone.joinGroupMeeting.mockImplementation(async () => {
    throw fail();
  });
  expect(await phone.joinPendingInvite('first')).toBe(false);
  expect(phone.pendingInvite() !== null).toBe(isKept);
});

test('an invite that goes while it is being joined is not joined', async () => {
  const phone = await setUp();
  await phone.receive(meet('first'));
  phone.joinGroupMeeting.mockImplementation(async ({ isCurrent }) => {
    expect(isCurrent()).toBe(true);
    phone.clearPendingInvite();
    expect(isCurrent()).toBe(false);
    return { runtime: RUNTIME };
  });
  expect(await phone.joinPendingInvite('first')).toBe(false);
  expect(phone.control.bindConference).not.toHaveBeenCalled();
});

test('whoever reloads the page in a meeting comes back, while they still are a member', async () => {
  const phone = await setUp();
  const meeting = meet('first', { inviteWindow: undefined } as never);
  phone.meetings.add(meeting);
  const [owner, returnTo] = phone.resumeMeeting.mock.lastCall ?? [];
  expect(owner).toBe(SELF);
  expect(await returnTo?.(leftMeeting(meeting))).toBe(false);
  expect(phone.sessions.closeConferenceSession).toHaveBeenCalledWith(PLACE, meeting.conference);

  Object.assign(meeting.joined, { here: {} });
  vi.advanceTimersByTime(600_000);
  expect(await returnTo?.(leftMeeting(meeting))).toBe(true);
  // The server says that Ann isn't the host any more.
  expect(phone.freshPendingInvite()).toMatchObject({
    ...{ autoJoin: true, originGroupId: 'group', inviterDid: ANN },
    invite: { hostDid: ANN, mms: meeting.invite.mms },
  });
  phone.see('first', true);
  phone.joinGroupMeeting.mockResolvedValue({ runtime: RUNTIME });
  expect(await phone.joinPendingInvite('first')).toBe(true);
});

test('whoever closes the app in a meeting has left it', async () => {
  const phone = await setUp({ wasReloaded: false });
  const meeting = meet('first');
  phone.meetings.add(meeting);
  Object.assign(meeting.joined, { here: {} });
  const [, returnTo] = phone.resumeMeeting.mock.lastCall ?? [];
  expect(await returnTo?.(leftMeeting(meeting))).toBe(false);
  expect(meeting.conference.session.leave).toHaveBeenCalledOnce();
  expect(phone.pendingInvite()).toBeNull();
});

test('whoever was in a meeting when the app ended can be invited to it again', async () => {
  const phone = await setUp({ wasReloaded: false });
  const meeting = meet('first');
  const [, returnTo] = phone.resumeMeeting.mock.lastCall ?? [];
  const server = createDeferred<ConferenceSession>();
  meeting.open.mockReturnValue(server.promise);
  await phone.receive(meeting);
  const returning = returnTo?.(leftMeeting(meeting));
  server.resolve(meeting.conference);
  expect(await returning).toBe(false);
  await vi.advanceTimersByTimeAsync(0);
  expect(phone.pendingInvite()?.invite.meetingId).toBe('first');
  expect(phone.sessions.closeConferenceSession).not.toHaveBeenCalled();
});

test('a change of the identity leaves its meeting, of which the next one hears nothing', async () => {
  const phone = await setUp();
  phone.see('first', false);
  await phone.bindConferenceAccount(ANN);
  expect(phone.control.sendConferenceLeave).toHaveBeenCalledOnce();
  expect(phone.conference.conferenceState()).toMatchObject({ meetingId: '', endedReason: null });
});

test('a server that never answers holds up no change of the identity', async () => {
  const phone = await setUp();
  phone.sessions.closeAllConferenceSessions.mockReturnValue(new Promise(() => {}));
  const signedOut = phone.bindConferenceAccount(null);
  await vi.advanceTimersByTimeAsync(5000);
  await signedOut;
  expect(phone.isListening()).toBe(false);
});

test('invites are for whoever is signed in last', async () => {
  const phone = await setUp();
  await phone.receive(meet('first'));
  const other = phone.bindConferenceAccount(ANN);
  expect(phone.pendingInvite()).toBeNull();
  await Promise.all([other, phone.bindConferenceAccount(null)]);
  expect(phone.withdrawn()).toEqual([[SELF, 'first']]);
  expect([phone.isListening(), phone.ringing.size]).toEqual([false, 0]);

  phone.stored.get = () => {
    throw new Error('locked');
  };
  await expect(phone.bindConferenceAccount(SELF)).rejects.toThrow('locked');
  expect(phone.isListening()).toBe(false);
  phone.stored.get = () => JSON.parse('damaged');
  await phone.bindConferenceAccount(SELF);
  await phone.receive(meet('second'));
  expect(phone.pendingInvite()?.invite.meetingId).toBe('second');
});
