import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import { afterEach, expect, test, vi } from 'vitest';
import { CallTerminal, InviteWindow } from '@/services/wire/gen/signal-v1-meeting';
import { CALL_MSG_TYPE } from '@/services/wire/message-types';
import {
  type CallSignalBody,
  decodeCallSignal,
  encodeCallSignal,
  isAnyCallMessageType,
  isCallMessageType,
  isInviteExpired,
  messageTypeFor,
} from './call-signal';

const { HANGUP, INVITE_VIDEO, RINGING } = CALL_MSG_TYPE;
const MEETING = 'AAECAwQFBgcICQoLDA0ODw';
const MEETING_HEX = '000102030405060708090a0b0c0d0e0f';

const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
afterEach(() => warn.mockClear());

test.each<[Omit<CallSignalBody, 'meetingId'>, string]>([
  [{ ts: 0 }, ''],
  [{ ts: 1_700_000_000_000, channelType: 0 }, '1080d095ffbc31c00100'],
  [{ ts: 0, instanceId: new Uint8Array(), reason: '' }, 'b20100'],
])('a signal with %j', (fields, hex) => {
  const signal = { meetingId: MEETING, ...fields };
  const payload = encodeCallSignal(signal);
  expect(bytesToHex(payload)).toBe(`0a10${MEETING_HEX}${hex}`);
  const { reason: _, ...received } = signal;
  expect(decodeCallSignal(RINGING, payload)).toEqual({ type: 'call.ringing', signal: received });
});

test('an invite brings its window and the kind of call', () => {
  const signal: CallSignalBody = {
    ...{ meetingId: MEETING, ts: 1, sfuWsUrl: 'wss://a', sfuPeerId: 'p', sfuApiUrl: 'https://a' },
    ...{ mms: Uint8Array.of(1), generation: 2, ttlMs: 60_000, hostDid: Uint8Array.of(3) },
    groupId: 'ab',
    inviteWindow: InviteWindow.fromPartial({ inviteeDids: ['did:zq:1'], deadlineMs: 5n }),
  };
  const received = decodeCallSignal(INVITE_VIDEO, encodeCallSignal(signal));
  expect(received).toEqual({ type: 'call.invite', mediaType: 'video', signal });
});

test('a call that ended may come with its record', () => {
  const terminal = CallTerminal.fromPartial({ meetingId: MEETING, endedAtMs: 7n });
  const payload = CallTerminal.encode(terminal).finish();
  const ended = { type: 'call.hangup', signal: { meetingId: MEETING, ts: 7, terminal } };
  expect(decodeCallSignal(HANGUP, payload)).toEqual(ended);

  const plain = encodeCallSignal({ meetingId: MEETING, ts: 7, durationMs: 9 });
  expect(decodeCallSignal(HANGUP, plain)?.signal).toMatchObject({ durationMs: 9 });
});

test.each([
  [31, '', '收到本端不认识的呼叫类型 message_type=31,已忽略(可能是上游新增)'],
  [RINGING, '1001', 'message_type=20 的载荷缺 meetingId 或长度不对(0B,应为 16B),已丢弃'],
  [RINGING, '0a0101', 'message_type=20 的载荷缺 meetingId 或长度不对(1B,应为 16B),已丢弃'],
  [RINGING, '0a', 'message_type=20 载荷解析失败(premature EOF),已丢弃'],
  [HANGUP, '0a', 'invalid terminal body'],
  [RINGING, `0a10${MEETING_HEX}`.padEnd(8194, '0'), 'message_type=20 ignored: 4097 bytes'],
])('type %i with "%s" is dropped: %s', (type, hex, text) => {
  expect(decodeCallSignal(type, hexToBytes(hex))).toBeUndefined();
  expect(warn.mock.lastCall?.[0]).toBe(`[call-signal] ${text}`);
});

test('other messages are no calls', () => {
  expect(decodeCallSignal(17, new Uint8Array())).toBeUndefined();
  expect(warn).not.toHaveBeenCalled();
  expect([17, 18, 26, 27, 30, 31].map(isCallMessageType)).toEqual([
    false,
    true,
    true,
    false,
    false,
    false,
  ]);
  expect([17, 18, 26, 27, 30, 31].map(isAnyCallMessageType)).toEqual([
    false,
    true,
    true,
    true,
    true,
    false,
  ]);
});

test('each kind has its message type, invites one for each medium', () => {
  expect(messageTypeFor('call.invite', 'audio')).toBe(18);
  expect(messageTypeFor('call.invite', 'video')).toBe(19);
  expect(messageTypeFor('call.group_invite', 'video')).toBe(28);
  expect(messageTypeFor('call.busy', 'video')).toBe(23);
  expect(messageTypeFor('call.group_rekey')).toBe(29);
  expect(() => messageTypeFor('call.group_invite')).toThrow(
    '[call-signal] call.group_invite 必须指定 mediaType —— 它决定 message_type(27/28)',
  );
});

test.each([
  [1, 60_000, 60_001, false],
  [1, 60_000, 60_002, true],
  [1, 0, 99_999, false],
  [0, 60_000, 99_999, false],
])('an invite of %i that lasts %i ms, at %i: expired %s', (ts, ttlMs, now, expired) => {
  expect(isInviteExpired({ ts, ttlMs }, now)).toBe(expired);
});
