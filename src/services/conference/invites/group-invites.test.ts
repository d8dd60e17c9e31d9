import { expect, test, vi } from 'vitest';
import { InviteWindow } from '@/services/wire/gen/signal-v1-meeting';
import { handleInboundMeetingMessage, type InboundMeetingContext } from './conference-inbound';
import {
  checkJoin,
  createGroupInviteRegistry,
  decodeGroupInvite,
  encodeGroupInvite,
  type GroupMeetingInvite,
  inviteMessageType,
  joinBlockMessage,
} from './group-invites';
import { isMeetingTopic, meetingIdFromTopic, meetingTopic } from './meeting-topic';

const MEETING = 'ABEiM0RVZneImaq7zN3u_w';
const ANN = `did:zq:${'a'.repeat(32)}`;
const VIDEO = inviteMessageType('video');

const INVITE: GroupMeetingInvite = {
  meetingId: MEETING,
  mediaType: 'video',
  sfuWsUrl: 'wss://sfu.example',
  sfuPeerId: '12D3',
  sfuApiUrl: 'https://sfu.example/sfu/v1',
  mms: new Uint8Array(32).fill(7),
  generation: 3,
  hostDid: ANN,
  ts: 1_700_000_000_000,
  groupId: 'b'.repeat(32),
  instanceId: new Uint8Array(16).fill(5),
  inviteWindow: InviteWindow.create({ inviteId: new Uint8Array(16).fill(6), deadlineMs: 5n }),
};

test('an invite arrives as it was sent, and its message type says what it is for', () => {
  const payload = encodeGroupInvite({
    ...INVITE,
    hostDid: ANN.toUpperCase().replace('DID:ZQ:', ''),
  });
  expect(decodeGroupInvite(VIDEO, payload)).toEqual(INVITE);
  expect(decodeGroupInvite(inviteMessageType('audio'), payload)?.mediaType).toBe('audio');
  expect(decodeGroupInvite(VIDEO + 1, payload)).toBeUndefined();
});

test('what could lead into no meeting is neither sent nor shown', () => {
  expect(() => encodeGroupInvite({ ...INVITE, meetingId: 'short' })).toThrow('meetingId');
  expect(() => encodeGroupInvite({ ...INVITE, mms: new Uint8Array(31) })).toThrow('31');

  const warn = vi.spyOn(console, 'warn');
  const lacking = encodeGroupInvite({ ...INVITE, sfuPeerId: '', sfuWsUrl: '' });
  expect(decodeGroupInvite(VIDEO, lacking)).toBeUndefined();
  expect(warn).toHaveBeenCalledWith(expect.stringContaining('(sfuWsUrl,sfuPeerId)'));

  const payload = encodeGroupInvite(INVITE);
  for (const index of payload.keys()) {
    const damaged = payload.with(index, (payload[index] ?? 0) ^ 0xff);
    try {
      const invite = decodeGroupInvite(VIDEO, damaged);
      expect([undefined, 32]).toContain(invite?.mms.length);
    } catch (error) {
      expect(String(error)).toContain('[did]');
    }
  }
});

test('keeps the first invite of each meeting, the newest first', () => {
  const registry = createGroupInviteRegistry();
  const first = registry.upsert({ ...INVITE, ts: 1000 }, 'group');
  expect(registry.upsert({ ...INVITE, ts: 3000 }, 'other')).toBe(first);
  registry.upsert({ ...INVITE, meetingId: 'later', ts: 2000 }, 'group');
  const times = () => registry.listByGroup('group').map(({ payload }) => payload.ts);
  expect(times()).toEqual([2000, 1000]);
  registry.setState('later', 'ended');
  expect(registry.get('later')?.state).toBe('ended');
  registry.dropGroup('group');
  expect(registry.size()).toBe(0);
});

const ENDED = { payload: INVITE, state: 'ended', originGroupAddr: '' };

test.each([
  ['is in it already', { currentMeetingId: MEETING }, ''],
  ['is in another one', { currentMeetingId: 'other', entry: ENDED }, '你正在另一个会议中,请先离开'],
  ['comes too late', { entry: ENDED }, '该会议可能已结束'],
  ['has no secret', { hasMms: false }, '暂无权限参会,请让主持人重新邀请你'],
  ['may join', {}, undefined],
])('who %s', (_name, request, text) => {
  const free = { currentMeetingId: '', meetingId: MEETING, entry: undefined, hasMms: true };
  const block = checkJoin({ ...free, ...request });
  expect(block && joinBlockMessage(block)).toBe(text);
});

test('a topic names a meeting, or there is none', () => {
  const topic = meetingTopic(MEETING);
  expect(meetingIdFromTopic(topic)).toBe(MEETING);
  expect(meetingIdFromTopic(topic.replace('w/', '/'))).toBeUndefined();
  expect(meetingIdFromTopic(topic.slice(0, -1))).toBeUndefined();
  expect(isMeetingTopic('/quenda/meeting/x')).toBe(true);
  expect(() => meetingTopic('x')).toThrow('"x"');
});

test('the relay brings invites, and keys to the meeting that waits for them', async () => {
  const context = {
    invites: createGroupInviteRegistry(),
    distributor: null as InboundMeetingContext['distributor'],
    onInvite: vi.fn(),
    onEarlyRekey: vi.fn(() => true),
  };
  const receive = (messageType: number) =>
    handleInboundMeetingMessage(
      { messageType, raw: encodeGroupInvite(INVITE), verifiedSender: ANN, groupId: 'x', ts: 1 },
      context,
    );
  await receive(VIDEO);
  expect(context.onInvite).toHaveBeenCalledWith(INVITE, INVITE.groupId, ANN);
  expect(context.invites.size()).toBe(1);

  await receive(29);
  const { meetingId, mms, generation } = INVITE;
  expect(context.onEarlyRekey).toHaveBeenCalledWith(ANN, { meetingId, mms, generation });
  const applyInboundRekey = vi.fn(async () => Promise.reject(new Error('no')));
  context.distributor = { applyInboundRekey };
  await receive(29);
  expect(applyInboundRekey).toHaveBeenCalledOnce();
  await receive(30);
  expect(context.onInvite).toHaveBeenCalledOnce();
});
