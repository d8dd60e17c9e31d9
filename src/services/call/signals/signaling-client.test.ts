import { expect, test, vi } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { decodeCallSignal, encodeCallSignal } from '@/services/relay/call-signal';
import { CallResult, CallTerminal, InviteWindow } from '@/services/wire/gen/signal-v1-meeting';
import { CALL_MSG_TYPE } from '@/services/wire/message-types';
import { createSignalingClient, SEEN_CALLS_CAPACITY } from './signaling-client';

const ANN = canonicalDid('a'.repeat(32));
const NOW = 1_700_000_000_000;
const MEETING = 'ABEiM0RVZneImaq7zN3u_w';
const meetingNumber = (n: number): string => `${String(n).padStart(4, '0')}${MEETING.slice(4)}`;

function setUp() {
  const send = vi.fn(
    async (_peer: string, _payload: Uint8Array, _type: number, _group?: Uint8Array) => 7,
  );
  const onSignal = vi.fn(async () => {});
  const sleep = vi.fn(async () => {});
  const client = createSignalingClient({
    ...{ send, onSignal, sleep },
    warmInviteTargets: vi.fn(),
    now: () => NOW,
  });
  const sent = () => {
    const [, payload = new Uint8Array(), type = 0] = send.mock.lastCall ?? [];
    return decodeCallSignal(type, payload);
  };
  const receive = (messageType: number, signal: object, meetingId = MEETING) =>
    client.handleInboundSettled({
      ...{ messageType, peerDid: ANN, fromSelf: false },
      plaintext: encodeCallSignal({ meetingId, ts: NOW, ...signal }),
      context: { accountDid: ANN, ref: 'ref', source: 'waku', receivedAt: NOW },
    });
  return { client, send, onSignal, sleep, sent, receive };
}

test('an invite says when and for how long it counts', async () => {
  const { client, sent } = setUp();
  expect(await client.invite(ANN, 'video', { meetingId: MEETING })).toBe(7);
  const signal = { ts: NOW, ttlMs: 60_000 };
  expect(sent()).toMatchObject({ type: 'call.invite', mediaType: 'video', signal });

  const inviteWindow = InviteWindow.fromPartial({ startedAtMs: BigInt(NOW - 500) });
  await client.invite(ANN, 'audio', { meetingId: MEETING, inviteWindow });
  expect(sent()?.signal.ts).toBe(NOW - 500);
});

test('an invite to a group meeting names the group to the relay too', async () => {
  const { client, send, sent } = setUp();
  const groupId = '0f'.repeat(16);
  const hostDid = new Uint8Array(16).fill(1);
  await client.groupInviteDirect(ANN, 'audio', { meetingId: MEETING, hostDid, groupId });
  const signal = { groupId, hostDid };
  expect(sent()).toMatchObject({ type: 'call.group_invite', mediaType: 'audio', signal });
  expect(send.mock.lastCall?.[3]).toEqual(new Uint8Array(16).fill(15));
});

test('the end of a call goes out as a missed call or as a hang-up', async () => {
  const { client, send } = setUp();
  const end = (result: CallResult) =>
    client.terminal(ANN, CallTerminal.fromPartial({ meetingId: MEETING, result }));
  await end(CallResult.CALL_RESULT_MISSED);
  await end(CallResult.CALL_RESULT_ANSWERED);
  const types = send.mock.calls.map(([, , type]) => type);
  expect(types).toEqual([CALL_MSG_TYPE.MISSED, CALL_MSG_TYPE.HANGUP]);
});

test('a relay that finds this device too busy is asked three times, any other failure counts', async () => {
  const { client, send, sleep } = setUp();
  send.mockRejectedValue(new Error('HTTP 429'));
  await expect(client.ringing(ANN, MEETING)).rejects.toThrow('429');
  expect(sleep.mock.calls).toEqual([[200], [500]]);

  send.mockClear().mockRejectedValue(new Error('no devices'));
  await expect(client.ringing(ANN, MEETING)).rejects.toThrow('no devices');
  expect(send).toHaveBeenCalledOnce();
});

test('an invite rings once, whoever sent it', async () => {
  const { client, onSignal, receive } = setUp();
  const { INVITE_AUDIO } = CALL_MSG_TYPE;
  await receive(INVITE_AUDIO, { ttlMs: 60_000 });
  await receive(INVITE_AUDIO, { ttlMs: 60_000 });
  expect(onSignal).toHaveBeenCalledOnce();

  await client.invite(ANN, 'audio', { meetingId: meetingNumber(0) });
  await receive(INVITE_AUDIO, {}, meetingNumber(0));
  expect(onSignal).toHaveBeenCalledOnce();

  for (let n = 1; n <= SEEN_CALLS_CAPACITY; n += 1) {
    await receive(INVITE_AUDIO, {}, meetingNumber(n));
  }
  await receive(INVITE_AUDIO, {});
  expect(onSignal).toHaveBeenCalledTimes(SEEN_CALLS_CAPACITY + 2);
});

test('an invite that could not be handed on is no repeat when it comes again', async () => {
  const { onSignal, receive } = setUp();
  onSignal.mockRejectedValueOnce(new Error('nobody there'));
  await expect(receive(CALL_MSG_TYPE.INVITE_AUDIO, {})).rejects.toThrow('nobody there');
  await receive(CALL_MSG_TYPE.INVITE_AUDIO, {});
  expect(onSignal).toHaveBeenCalledTimes(2);
});

test('an invite that comes too late is a missed call', async () => {
  const { onSignal, receive } = setUp();
  await receive(CALL_MSG_TYPE.INVITE_VIDEO, { ts: NOW - 60_001, ttlMs: 60_000 });
  const [missed] = onSignal.mock.lastCall as unknown[];
  expect(missed).toMatchObject({ type: 'call.missed', mediaType: 'video', peerDid: ANN });
});
