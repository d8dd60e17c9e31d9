import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { signPayload, verifyPayloadSig } from '@/services/crypto/account-keys';
import {
  CtrlAction,
  EndReason,
  type Join,
  MeetingState,
  PeerEventKind,
  ResultCode,
} from '@/services/wire/gen/signal-v1-meeting';
import { type LocalNetwork, startLocalNetwork } from '../network.ts';
import { addDevice, base64, post, registerPhone, type TestPhone } from '../test-phone.ts';
import {
  enterRoom,
  joinMeeting,
  newMeetingId,
  openChannel,
  type Phone,
  signedJoin,
  type TestDevice,
} from './test-device.ts';

let network: LocalNetwork;
let aheadMs = 0;
const now = () => Date.now() + aheadMs;
let ann: TestPhone;
let ben: TestPhone;
let cat: TestPhone;
let bensTablet: Phone;

beforeAll(async () => {
  network = await startLocalNetwork({ now });
  [ann, ben, cat] = (await Promise.all(
    ['ann', 'ben', 'cat'].map((name) => registerPhone(network, `${name}@example.com`)),
  )) as [TestPhone, TestPhone, TestPhone];
  const tablet = addDevice(network, ben);
  await tablet.ask('/v1/devices/publish', { did: ben.did, device: tablet.device });
  bensTablet = tablet;
});
afterAll(() => network.stop());

const attend = (phone: Phone, meetingId: string) =>
  joinMeeting(network, phone, signedJoin(phone, meetingId, { now: now() }));

/** Ann calls Ben, and both his devices have received the call. */
async function call() {
  const id = newMeetingId();
  const caller = await joinMeeting(network, ann, signedJoin(ann, id, { callee: ben, now: now() }));
  const room = await enterRoom(caller.ticket);
  await expect.poll(() => caller.snapshot()?.mediaMembers[0]?.connected).toBe(true);
  expect((await caller.invite(ben)).said).toBe('OK');
  const [phone, tablet] = await Promise.all([attend(ben, id), attend(bensTablet, id)]);
  return { id, caller, room, phone, tablet };
}

type Ringing = Awaited<ReturnType<typeof call>>;

/** Ann starts a meeting, and Ben joins. */
async function meet() {
  const id = newMeetingId();
  const host = await joinMeeting(network, ann, signedJoin(ann, id, { group: true, now: now() }));
  expect((await host.invite(ben)).said).toBe('INVALID_STATE');
  const hostRoom = await enterRoom(host.ticket);
  await expect.poll(async () => (await host.invite(ben)).said).toBe('OK');
  const guest = await attend(ben, id);
  const { ticket } = await guest.signal('SIGNAL_TYPE_GROUP_JOIN', ann);
  const guestRoom = await enterRoom(ticket);
  return { id, host, hostRoom, guest, guestRoom, ticket };
}

const ends = (device: TestDevice, reason: keyof typeof EndReason) =>
  expect
    .poll(() => device.snapshot())
    .toMatchObject({
      state: MeetingState.MEETING_STATE_ENDED,
      endReason: EndReason[reason],
      endedAtMs: expect.any(BigInt),
    });

test('a call rings, is answered on one device, and counts as connected once both are in the room', async () => {
  const { caller, room, phone, tablet } = await call();
  await tablet.signal('SIGNAL_TYPE_RINGING', ann);
  // A ringing phone may already wait in the room. It can't send or receive anything there before it
  // answers.
  const { ticket } = await phone.newTicket();
  const waiting = await enterRoom(ticket);

  expect(await phone.signal('SIGNAL_TYPE_ACCEPT', ann)).toMatchObject({
    said: 'OK',
    ticket: {
      identity: `${ben.didText}#${Buffer.from(ben.device.deviceId, 'base64').toString('hex')}`,
    },
  });
  expect((await tablet.signal('SIGNAL_TYPE_ACCEPT', ann)).said).toBe('ANSWERED_ELSEWHERE');
  expect((await tablet.leave()).said).toBe('OK');
  await expect
    .poll(() => caller.snapshot())
    .toMatchObject({
      state: MeetingState.MEETING_STATE_ACTIVE,
      answeredBy: { did: ben.didText },
      connectedAtMs: expect.any(BigInt),
      mediaMembers: [{ connected: true }, { connected: true, publishAllowed: true }],
    });
  expect(caller.snapshot()?.connectedAtMs).toBeGreaterThan(0n);
  const heard = await caller.see(({ signal }) => signal);
  expect(heard?.from?.did).toBe(ben.didText);

  const isOver = [once(room, 'close'), once(waiting, 'close')];
  expect((await phone.leave()).said).toBe('OK');
  await ends(caller, 'END_REASON_HANGUP');
  await Promise.all(isOver);
  await expect(enterRoom(ticket)).rejects.toThrow('401');
  expect((await attend(ann, caller.snapshot()?.meetingId ?? '')).snapshot()?.endReason).toBe(
    EndReason.END_REASON_HANGUP,
  );
});

test.each<[string, (ringing: Ringing) => unknown, keyof typeof EndReason]>([
  ['the caller gives up', ({ caller }) => caller.leave(), 'END_REASON_CANCELED'],
  [
    'it is declined',
    ({ tablet }) => tablet.signal('SIGNAL_TYPE_REJECT', ann),
    'END_REASON_REJECTED',
  ],
  [
    'its last device is busy',
    async ({ phone, tablet }) => {
      await phone.signal('SIGNAL_TYPE_RINGING', ann);
      await tablet.signal('SIGNAL_TYPE_BUSY', ann);
      expect(tablet.snapshot()?.state).toBe(MeetingState.MEETING_STATE_RINGING);
      await phone.signal('SIGNAL_TYPE_BUSY', ann);
    },
    'END_REASON_BUSY',
  ],
  ['nobody answers', () => (aheadMs += 66_000), 'END_REASON_TIMEOUT'],
  [
    'the caller is gone from channel and room',
    async ({ caller, room }) => {
      caller.close();
      room.close();
      await Promise.all([caller.see(() => undefined), once(room, 'close')]);
      aheadMs += 21_000;
    },
    'END_REASON_DISCONNECTED',
  ],
])('a call ends when %s', async (_, act, reason) => {
  const ringing = await call();
  await act(ringing);
  await ends(ringing.phone, reason);
});

test('only an answer in time counts', async () => {
  const { caller, phone } = await call();
  const started = phone.snapshot()?.invitations[0]?.startedAtMs ?? 0n;
  for (const [clickedAtMs, said] of [
    [started - 1n, 'INVITE_EXPIRED'],
    [started + 60_001n, 'INVITE_EXPIRED'],
    [started + 60_000n, 'OK'],
  ] as const) {
    expect((await phone.signal('SIGNAL_TYPE_ACCEPT', ann, { clickedAtMs })).said).toBe(said);
  }
  await caller.leave();
});

test('the host decides who speaks and who goes, and whoever was removed stays outside', async () => {
  const { id, host, hostRoom, guest, guestRoom, ticket } = await meet();
  const { CTRL_ACTION_MUTE, CTRL_ACTION_UNMUTE, CTRL_ACTION_KICK } = CtrlAction;
  const mayPublish = () => host.snapshot()?.mediaMembers[1]?.publishAllowed;

  expect((await guest.control(CTRL_ACTION_MUTE, ann)).said).toBe('NOT_HOST');
  expect((await guest.invite(cat)).said).toBe('NOT_HOST');
  expect((await host.control(CTRL_ACTION_MUTE, cat)).said).toBe('NOT_FOUND');
  await expect(attend(cat, id)).rejects.toThrow('NOT_ELIGIBLE');
  expect((await host.control(CTRL_ACTION_MUTE, ben)).said).toBe('OK');
  expect(mayPublish()).toBe(false);
  expect((await host.control(CTRL_ACTION_UNMUTE, ben)).said).toBe('OK');
  expect(mayPublish()).toBe(true);

  const isOut = once(guestRoom, 'close');
  expect((await host.control(CTRL_ACTION_KICK, ben)).said).toBe('OK');
  expect(
    await guest.see(
      ({ peer }) =>
        (peer?.kind === PeerEventKind.PEER_EVENT_KIND_KICKED || undefined) && peer?.device?.did,
    ),
  ).toBe(ben.didText);
  await isOut;
  await expect(enterRoom(ticket)).rejects.toThrow('401');
  await expect(attend(ben, id)).rejects.toThrow('NOT_ELIGIBLE');
  expect(await askForToken(ben, id)).toMatchObject({ error: { code: 'ERR_NOT_ELIGIBLE' } });

  expect((await host.invite(ben)).said).toBe('OK');
  const again = await attend(ben, id);
  expect((await again.signal('SIGNAL_TYPE_GROUP_JOIN', ann)).said).toBe('OK');
  const isClosed = once(hostRoom, 'close');
  await host.leave();
  await ends(again, 'END_REASON_HOST_LEFT');
  await isClosed;
});

test('a group meeting outlives a short outage, and ends without its host', async () => {
  const { host, guest, guestRoom, id } = await meet();
  const isCut = host.see(() => undefined);
  const bringBack = await network.takeAway('control channels');
  await isCut;
  await expect(attend(ann, id)).rejects.toThrow('503');
  await bringBack();
  const back = await attend(ann, id);
  expect(back.ticket?.identity).toBe(ann.didText);

  await network.takeAway('rooms').then((bringBack) => bringBack());
  await once(guestRoom, 'close');
  back.close();
  await back.see(() => undefined);
  const watching = await attend(ben, id);
  aheadMs += 21_000;
  await ends(watching, 'END_REASON_HOST_DISCONNECTED');
  guest.close();
});

test('a request is done once, however often it comes', async () => {
  const { host } = await meet();
  const startInvite = {
    operation: host.operation(),
    inviteId: randomBytes(16),
    inviteeDids: [cat.didText],
  };
  const first = await host.ask({ startInvite });
  const { stateVersion } = host.snapshot() ?? {};
  expect(await host.ask({ startInvite })).toEqual(first);
  expect(host.snapshot()?.stateVersion).toBe(stateVersion);
  expect(
    (await host.ask({ startInvite: { ...startInvite, inviteeDids: [ben.didText] } })).said,
  ).toBe('REQUEST_CONFLICT');
  await host.leave();
});

test.each<[string, keyof typeof ResultCode, (id: string) => Join]>([
  [
    'is signed by another',
    'RESULT_CODE_NOT_ELIGIBLE',
    (id) => signedJoin({ ...ann, signer: ben.signer }, id, { now: now() }),
  ],
  [
    'was changed',
    'RESULT_CODE_NOT_ELIGIBLE',
    (id) => signedJoin(ann, id, { now: now() }, { nonce: randomBytes(16) }),
  ],
  [
    'names another device',
    'RESULT_CODE_NOT_ELIGIBLE',
    (id) => signedJoin({ ...ann, device: ben.device }, id, { now: now() }),
  ],
  [
    'is for another meeting',
    'RESULT_CODE_BAD_REQUEST',
    () => signedJoin(ann, newMeetingId(), { now: now() }),
  ],
  [
    'calls oneself',
    'RESULT_CODE_BAD_REQUEST',
    (id) => signedJoin(ann, id, { callee: ann, now: now() }),
  ],
  ['is old', 'RESULT_CODE_NOT_ELIGIBLE', (id) => signedJoin(ann, id, { now: now() - 61_000 })],
])('a join that %s is refused', async (_, code, joinFor) => {
  const id = newMeetingId();
  const channel = await openChannel(network, id, joinFor(id));
  expect(await channel.see(({ error }) => error?.code)).toBe(ResultCode[code]);
});

test('browsers join with the first frame, and whatever else comes first ends the channel', async () => {
  const id = newMeetingId();
  const join = signedJoin(ann, id, { now: now() });
  const channel = await openChannel(network, id);
  channel.send({ join });
  const answer = await channel.see(({ joinAck }) => joinAck);
  expect(answer?.snapshot?.state).toBe(MeetingState.MEETING_STATE_NOT_FOUND);

  for (const frame of [
    { join },
    { ping: { requestId: randomBytes(16) } },
    Buffer.of(0xff),
    'text',
  ]) {
    const other = await openChannel(network, id);
    other.send(frame);
    expect(await other.see(({ error }) => error?.code)).toBe(ResultCode.RESULT_CODE_BAD_REQUEST);
  }
  const tooLong = await openChannel(network, id);
  tooLong.send(Buffer.alloc(262_145));
  expect(await tooLong.see((frame) => frame)).toBeUndefined();
});

test('relays name the media server, whose record is signed with the key of its peer id', async () => {
  const relay = network.config.RELAYS[0]?.rest;
  const { sfus } = await post<{ sfus: { peer_id: string; record: string }[] }>(
    `${relay}/v1/sfu-lookup`,
    { limit: 20 },
  );
  const [peerId, record] = [sfus[0]?.peer_id, sfus[0]?.record].map((text) =>
    Buffer.from(text ?? '', 'base64'),
  ) as [Buffer, Buffer];
  // The record ends with its signature: a tag and a length of one byte each, then 64 bytes.
  const signed = Buffer.concat([Buffer.from('quenda:sfu-record:v1'), record.subarray(0, -66)]);
  const key = peerId.subarray(-32).toString('hex');
  expect(verifyPayloadSig(key, signed, record.subarray(-64))).toBe(true);

  const { jwt } = await askForToken(cat, newMeetingId());
  const wsUrl = network.config.SFU_STATIC_CANDIDATES[0]?.wsUrl ?? '';
  (await enterRoom({ jwt, wsUrl, identity: cat.didText, expiresAtMs: 0n })).close();
});

/** Asks the media server for a ticket to a room, without joining the meeting first. */
function askForToken(phone: TestPhone, meetingId: string) {
  const nonce = randomBytes(16);
  const ts = now();
  const time = Buffer.alloc(8);
  time.writeBigInt64BE(BigInt(ts));
  return post<{ jwt: string }>(`${network.config.SFU_STATIC_CANDIDATES[0]?.apiUrl}/token`, {
    meeting_id: meetingId,
    did: phone.didText,
    nonce: base64(nonce),
    ts,
    grant: {
      signer_pub: phone.grant.signerPub,
      did: phone.grant.did,
      sig_acct_ik: phone.grant.sigAcctIk,
    },
    sig_signer: base64(
      signPayload(
        phone.signer,
        Buffer.concat([
          Buffer.from(`quenda:sfu-token:v1${meetingId}${phone.didText}`),
          nonce,
          time,
        ]),
      ),
    ),
  });
}
