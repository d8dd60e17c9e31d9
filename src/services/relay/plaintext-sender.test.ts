import { beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { canonicalDid } from '@/lib/did';
import type { DeviceSession } from '@/services/e2ee/device-record';
import type { StoreDevice } from '@/services/store/device-roster';
import { CALL_MSG_TYPE, MSG_TYPE } from '@/services/wire/message-types';
import { decodeBundle, decodeMessage } from '@/services/wire/relay-codec';
import { startPhone } from '../../../localnet/app-phone';
import { startLocalNetwork } from '../../../localnet/network';
import { messageHash } from './outbound-message';
import type { RelayTransport } from './relay-transport';
import { publishTopic } from './topics';
import { findWrapHello, wireBundleToSdk } from './wire-bundle';

// Throughout this file, Ann writes on the phone `ann`. She and Ben each have a second one, `ann2`
// and `ben2`. Cem and Dan have only one.

const NOTHING_SENT = -1;

type Sender = typeof import('./plaintext-sender');
type SessionCrypto = typeof import('./session-crypto');

let sender: Sender;
let sessionCrypto: SessionCrypto;
let phone: Awaited<ReturnType<typeof startPhone>>;
let ann: DeviceSession;
let ann2: DeviceSession;
let ben: DeviceSession;
let ben2: DeviceSession;
let cem: DeviceSession;
let dan: DeviceSession;
let deactivateDan: () => Promise<void>;

beforeAll(async () => {
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockReturnValue();
  const network = await startLocalNetwork();

  async function signIn(name: string): Promise<DeviceSession> {
    phone = await startPhone(network.config);
    await phone.enter(`${name}@example.org`);
    const session = await phone.devices.loadDeviceSession();
    if (!session) throw new Error(`${name} is not signed in`);
    expect(await phone.devices.selfDeviceState(session)).toBe('registered');
    return session;
  }

  ben = await signIn('ben');
  ben2 = await signIn('ben');
  cem = await signIn('cem');
  dan = await signIn('dan');
  const { identity, signIn: prove } = phone;
  const [material, jwt, oidcKind, iss] = await prove('dan@example.org');
  deactivateDan = () => identity.revokeDid({ kind: 'oidc', material, jwt, oidcKind, iss }, dan.did);
  ann2 = await signIn('ann');
  ann = await signIn('ann');
  await import('@/core/message-wiring');
  sender = await import('./plaintext-sender');
  sessionCrypto = await import('./session-crypto');
  // Numbers are above the server time. From one that is far ahead, they rise by one.
  const { passSeq } = await import('./seq-hlc');
  await passSeq(ann.deviceId, 2 * Date.now());
  return () => network.stop();
});

function setUp() {
  const published: Uint8Array[] = [];
  const publish = vi.fn(
    async (_topic: string, payload: Uint8Array) => void published.push(payload),
  );
  const publishToOwn = vi.fn(async (_topic: string, _payload: Uint8Array) => {});
  const preparePublish = vi.fn();
  const transport: Partial<RelayTransport> = {
    publish: (topic, payload) =>
      (topic === publishTopic(ann.did) ? publishToOwn : publish)(topic, payload),
    preparePublish,
  };
  const ports = {
    session: vi.fn((): DeviceSession | null => ann),
    transport: vi.fn(() => transport as RelayTransport),
    sameAccount: vi.fn(() => true),
    requestDeviceCheck: vi.fn(async () => {}),
    hangupTrace: () => () => {},
    inviteTrace: () => () => {},
  };
  const { send: sendMessage } = sender.createPlaintextSender({
    ...{ ...ports, account: ports, callTiming: ports },
  });
  const send = async (...message: Parameters<typeof sendMessage>) =>
    (await sendMessage(...message))?.seq ?? NOTHING_SENT;
  const last = () => decodeMessage(published.at(-1) ?? new Uint8Array());
  return { ...ports, publish, publishToOwn, preparePublish, last, send };
}

const bytes = (text: string) => new TextEncoder().encode(text);

/** Decrypts a message that begins a session, with the keys of the receiving device. */
async function openOn(device: DeviceSession, content: Uint8Array): Promise<string> {
  const { devKeysFromSession } = await import('./own-device-keys');
  const { initFromHello } = await import('./hello-params');
  const bundle = decodeBundle(content);
  const hello = findWrapHello(bundle, device.deviceId);
  if (!hello) throw new Error('no handshake for this device');
  const { session } = sessionCrypto.respondSession(
    devKeysFromSession(device),
    initFromHello(hello),
  );
  const { accountIkPub } = await phone.store.storeGetAccountIK(ann.did);
  return sessionCrypto.openText(wireBundleToSdk(bundle, device.deviceId), session, accountIkPub);
}

test('a message is sealed once for all devices but the one that writes', async () => {
  const { send, publish, publishToOwn, last } = setUp();
  const seq = await send(ben.did, bytes('hello'));
  expect(publish).toHaveBeenCalledExactlyOnceWith(
    `/im/1/0x${ben.did.slice(7)}/proto`,
    expect.anything(),
  );
  const payload = publish.mock.lastCall?.[1];
  expect(publishToOwn).toHaveBeenCalledExactlyOnceWith(publishTopic(ann.did), payload);
  const first = last();
  expect(first).toMatchObject({ messageType: MSG_TYPE.HELLO, helloParams: {} });
  const { messageContent, messageId } = first;
  expect(messageId?.senderSeq).toBe(seq);
  expect(first.messageHash).toEqual(
    messageHash(messageContent, messageId?.senderDeviceId ?? new Uint8Array(), seq),
  );
  expect(decodeBundle(messageContent).wraps).toHaveLength(3);
  for (const device of [ben, ben2, ann2]) {
    expect(await openOn(device, messageContent)).toBe('hello');
  }

  // The second message gets the next number. It repeats the handshake, because Ben's devices
  // haven't answered yet.
  expect(await send(ben.did, bytes('again'), { messageType: MSG_TYPE.REACTION })).toBe(seq + 1);
  expect(last()).toMatchObject({ messageType: MSG_TYPE.REACTION, helloParams: {} });
  const reuseHlc = { l: 5, c: 1 };
  const beforePublish = vi.fn(async () => {});
  const resent = { reuseSeq: seq, reuseHlc, beforePublish };
  expect(await send(ben.did, bytes('resent'), resent)).toBe(seq);
  expect(last().hlc).toEqual({ physicalTime: 5, logicalCounter: 1 });
  expect(beforePublish).toHaveBeenCalledExactlyOnceWith({ seq, hlc: reuseHlc });
  expect(await send(ben.did, bytes('next'))).toBe(seq + 2);

  beforePublish.mockRejectedValueOnce(new Error('disk full'));
  await expect(send(ben.did, bytes('unsaved'), { beforePublish })).rejects.toThrow('disk full');
  expect(publish).toHaveBeenCalledTimes(4);
});

test('the way to the relay is prepared before the devices are known', async () => {
  const { send, preparePublish } = setUp();
  const sent = send(ben.did, bytes('hello'));
  expect(preparePublish).toHaveBeenCalledOnce();
  await sent;
  // Sending to the user's own devices doesn't prepare the connection to the relay. Often there is
  // no other device, and nothing would be published.
  await send(ann.did, bytes('notice'));
  expect(preparePublish).toHaveBeenCalledOnce();
});

test('a message that only the own devices could open was not sent', async () => {
  const { send, publish } = setUp();
  const ask = fetch;
  vi.stubGlobal('fetch', async (...[url, options]: Parameters<typeof fetch>) =>
    `${url}`.endsWith('/prekey-bundle') ? Response.json({ devices: [] }) : ask(url, options),
  );
  onTestFinished(() => {
    vi.stubGlobal('fetch', ask);
  });
  await expect(send(cem.did, bytes('hello'))).rejects.toThrow('对端设备暂无可用密钥');
  expect(publish).not.toHaveBeenCalled();
});

test('a removed device says no more, but ends its call', async () => {
  const { send, publish, requestDeviceCheck } = setUp();
  const ask = fetch;
  vi.stubGlobal('fetch', async (...[url, options]: Parameters<typeof fetch>) => {
    const answer = await ask(url, options);
    if (!`${url}`.endsWith('/v1/devices')) return answer;
    const { devices } = await answer.json();
    const own = Buffer.from(ann.deviceId, 'hex').toString('base64');
    const mark = (device: StoreDevice) => ({ ...device, revoked: device.deviceId === own });
    return Response.json({ devices: devices.map(mark) });
  });
  onTestFinished(() => {
    vi.stubGlobal('fetch', ask);
  });
  await expect(send(ben.did, bytes('text'))).rejects.toMatchObject({ code: 'ERR_GRANT_INVALID' });
  expect(publish).not.toHaveBeenCalled();
  expect(requestDeviceCheck).toHaveBeenCalledOnce();
  await send(ben.did, bytes(''), { messageType: CALL_MSG_TYPE.HANGUP });
  expect(publish).toHaveBeenCalledOnce();
});

test('a receipt begins a session only when it may', async () => {
  const { send, publish, last } = setUp();
  const ack = {
    marks: [{ senderDeviceId: new Uint8Array(16), watermarkSeq: 7 }],
    device: bytes('d'),
  };
  const receipt = { messageType: MSG_TYPE.DELIVERED, ack };
  expect(await send(cem.did, bytes('r'), receipt)).toBe(NOTHING_SENT);
  expect(publish).not.toHaveBeenCalled();

  await send(cem.did, bytes('r'), { ...receipt, allowHandshake: true });
  const { messageType, helloParams, ackMarks, messageContent } = last();
  expect({ messageType, ackMarks }).toEqual({
    messageType: MSG_TYPE.DELIVERED,
    ackMarks: ack.marks,
  });
  expect(helloParams).toBeDefined();
  expect(decodeBundle(messageContent).wraps).toHaveLength(1);
});

test('messages to one peer go out in order, and calls do not wait', async () => {
  const { send, publish } = setUp();
  let release = () => {};
  const held = new Promise<undefined>((resolve) => {
    release = () => resolve(undefined);
  });
  publish.mockReturnValueOnce(held);
  const first = send(ben.did, bytes('slow'));
  await expect.poll(() => publish.mock.calls.length).toBe(1);
  const second = send(ben.did, bytes('second'));
  const call = await send(ben.did, bytes(''), { messageType: CALL_MSG_TYPE.RINGING });
  expect(publish).toHaveBeenCalledTimes(2);
  release();
  expect([await first, call, await second]).toEqual([call - 1, call, call + 1]);
});

test('a message that fails at once lets the next overtake nobody', async () => {
  const { send, publish, session } = setUp();
  let release = () => {};
  const held = new Promise<undefined>((resolve) => {
    release = () => resolve(undefined);
  });
  publish.mockReturnValueOnce(held);
  const first = send(ben.did, bytes('slow'));
  await expect.poll(() => publish.mock.calls.length).toBe(1);
  session.mockReturnValueOnce(null);
  await expect(send(ben.did, bytes('fails'))).rejects.toThrow('未启动');
  const third = send(ben.did, bytes('third'));
  await send(ben.did, bytes(''), { messageType: CALL_MSG_TYPE.RINGING });
  expect(publish).toHaveBeenCalledTimes(2);
  release();
  expect((await third) - (await first)).toBe(2);
});

test('a bundle for others to carry takes no number', async () => {
  const { send, publish } = setUp();
  const before = await send(ben.did, bytes('text'));
  const envelopeSink = vi.fn();
  const options = { messageType: CALL_MSG_TYPE.RINGING, envelopeSink };
  const ids = [ben2.deviceId, 'ff'.repeat(16)];
  for (const deviceHex of ids) {
    expect(await send(ben.did, bytes('m'), { ...options, deviceHex })).toBe(NOTHING_SENT);
  }
  const wraps = envelopeSink.mock.calls.map(([bundle]) => decodeBundle(bundle).wraps.length);
  expect(wraps).toEqual([1, 3]);
  expect(publish).toHaveBeenCalledOnce();
  expect(await send(ben.did, bytes('text'))).toBe(before + 1);
});

test('without a connection nothing is sealed, which would use up numbers and keys', async () => {
  const { send, transport } = setUp();
  const before = await send(ben.did, bytes('text'));
  const closed = { ...transport(), state: 'closed' as const };
  transport.mockReturnValue(closed);
  await expect(send(ben.did, bytes('text'))).rejects.toThrow('未连接');
  transport.mockReturnValue({ ...closed, state: 'connected' });
  expect(await send(ben.did, bytes('text'))).toBe(before + 1);
});

test('a failure says which number it took, and has the device checked', async () => {
  const { send, publish, sameAccount, requestDeviceCheck } = setUp();
  const before = await send(ben.did, bytes('text'));
  publish.mockRejectedValueOnce(new Error('offline'));
  await expect(send(ben.did, bytes('text'))).rejects.toMatchObject({
    message: 'offline',
    sentSeq: before + 1,
  });
  expect(requestDeviceCheck).toHaveBeenCalledOnce();

  sameAccount.mockReturnValue(false);
  await expect(send(ben.did, bytes('text'))).rejects.toThrow('send account changed');
  expect(publish).toHaveBeenCalledTimes(2);
});

test('who has deactivated the identity gets nothing, though the two have talked before', async () => {
  const { send, publish } = setUp();
  await send(dan.did, bytes('text'));
  await deactivateDan();
  const refused = { code: 'ERR_DID_REVOKED', subjectDid: dan.did };
  await expect(send(dan.did, bytes('text'))).rejects.toMatchObject(refused);
  expect(publish).toHaveBeenCalledOnce();
});

test('without anybody to write to', async () => {
  const { send, publish } = setUp();
  const nobody = canonicalDid('f'.repeat(32));
  await expect(send(nobody, bytes('text'))).rejects.toMatchObject({ code: 'ERR_NO_DEVICES' });

  const own = ann;
  onTestFinished(() => {
    ann = own;
  });
  ann = cem;
  const notice = { messageType: MSG_TYPE.ACCOUNT_SYNC };
  expect(await send(cem.did, bytes('notice'), notice)).toBe(NOTHING_SENT);
  expect(publish).not.toHaveBeenCalled();
});
