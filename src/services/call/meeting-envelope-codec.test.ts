import { hexToBytes } from '@noble/hashes/utils.js';
import { beforeAll, expect, test, vi } from 'vitest';
import type { Did } from '@/lib/did';
import type { Operation, SignalEvent } from '@/services/wire/gen/signal-v1-meeting';
import { SignalEvent as Event, SignalType } from '@/services/wire/gen/signal-v1-meeting';
import { type ChatPhone, startWorld, type World } from '../../../localnet/chat-phones';

// Ann calls Ben, who has two devices. The signals pass through a server that must not read them.

const MEETING = 'ABEiM0RVZneImaq7zN3u_w';
const INSTANCE = new Uint8Array(16).fill(7);
const CONTENT = { meetingId: MEETING, ts: 1_700_000_000_000 };
const { SIGNAL_TYPE_ACCEPT: ACCEPT, SIGNAL_TYPE_REJECT: REJECT } = SignalType;

type Codecs = typeof import('./meeting-envelope-codec');

let world: World;
let create: Codecs['createMeetingEnvelopeCodec'];

beforeAll(async () => {
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockReturnValue();
  world = await startWorld('ann', 'ben', 'ben');
  create = (await import('./meeting-envelope-codec')).createMeetingEnvelopeCodec;
  return () => world.network.stop();
});

const operation = (number: number): Operation => ({
  instanceId: INSTANCE,
  requestId: new Uint8Array(16).fill(number),
});

async function join(phone: ChatPhone) {
  const { createSideWires } = await import('@/services/relay/outbound/side-wires');
  const { prepareMeetingEnvelope } = createSideWires({ sendPlaintext: phone.send } as never);
  const prepare = vi.fn(prepareMeetingEnvelope);
  const self = { did: phone.did, deviceId: hexToBytes(phone.session.deviceId) };
  if (!phone.deps) throw new Error('no keys');
  const options = { meetingId: MEETING, instanceId: INSTANCE, self, prepare };
  const codec = create({ ...options, decryptor: phone.deps });
  return {
    ...{ self, prepare },
    dispose: codec.dispose,
    async seal(to: Did, request: Operation, type = ACCEPT, content = CONTENT, device?: Uint8Array) {
      phone.on();
      return codec.seal(to, request, type, content, device);
    },
    async open(event: SignalEvent, envelope: Uint8Array) {
      phone.on();
      return codec.open(event, envelope);
    },
  };
}

async function setUp() {
  const [ann, ben, ben2] = await Promise.all(
    world.sessions.map(async (session) => join(await world.phoneOf(session))),
  );
  if (!ann || !ben || !ben2) throw new Error('somebody is missing');
  const eventOf = (from: typeof ann, request: Operation, type = ACCEPT) =>
    Event.fromPartial({
      ...{ instanceId: INSTANCE, stateVersion: 1n, from: from.self },
      signal: { operation: request, type },
    });
  return { ann, ben, ben2, eventOf };
}

test('a signal opens once, on every device that it is for', async () => {
  const { ann, ben, ben2, eventOf } = await setUp();
  const request = operation(1);
  const sealed = await ann.seal(ben.self.did, request);
  const event = eventOf(ann, request);
  const opened = { ...CONTENT, ...request, channelType: ACCEPT, deviceId: ann.self.deviceId };
  expect(await ben.open(event, sealed)).toEqual(opened);
  expect(await ben.open(event, sealed)).toBeNull();
  expect(await ben2.open(event, sealed)).toEqual(opened);

  const forOne = await ben.seal(ann.self.did, operation(2), REJECT, CONTENT, ann.self.deviceId);
  expect(await ann.open(eventOf(ben, operation(2), REJECT), forOne)).toMatchObject(CONTENT);
  const forOther = await ann.seal(ben.self.did, operation(3), ACCEPT, CONTENT, ben.self.deviceId);
  expect(await ben2.open(eventOf(ann, operation(3)), forOther)).toBeNull();
});

test('what the server changes is refused, and the real signal still opens', async () => {
  const { ann, ben, ben2, eventOf } = await setUp();
  const request = operation(11);
  const sealed = await ann.seal(ben.self.did, request);
  const real = eventOf(ann, request);
  const other = new Uint8Array(16).fill(9);

  const changed: [SignalEvent, string][] = [
    [eventOf(ann, request, REJECT), 'plaintext binding mismatch'],
    [eventOf(ann, operation(12)), 'plaintext binding mismatch'],
    [eventOf(ann, operation(0)), 'invalid event'],
    [{ ...real, instanceId: other }, 'invalid event'],
    [eventOf(ben2, request), 'sender mismatch'],
  ];
  for (const [event, reason] of changed) {
    await expect(ben.open(event, sealed)).rejects.toThrow(`meeting envelope: ${reason}`);
  }
  expect(await ben.open(real, sealed)).toMatchObject(CONTENT);

  const again = await ann.seal(ben.self.did, operation(13));
  await expect(ben.open(real, again)).rejects.toThrow('conflicting replay');
});

test('a request is sealed once', async () => {
  const { ann, ben } = await setUp();
  const first = await ann.seal(ben.self.did, operation(21));
  expect(await ann.seal(ben.self.did, operation(21))).toEqual(first);
  expect(ann.prepare).toHaveBeenCalledOnce();
  const later = { ...CONTENT, ts: CONTENT.ts + 1 };
  await expect(ann.seal(ben.self.did, operation(21), ACCEPT, later)).rejects.toThrow(
    'request content changed',
  );
  const elsewhere = { ...CONTENT, meetingId: 'AAAAAAAAAAAAAAAAAAAAAA' };
  await expect(ann.seal(ben.self.did, operation(22), ACCEPT, elsewhere)).rejects.toThrow(
    'invalid binding',
  );

  const pending = ann.seal(ben.self.did, operation(23));
  await vi.waitFor(() => expect(ann.prepare).toHaveBeenCalledTimes(2));
  ann.dispose();
  await expect(pending).rejects.toThrow('meeting envelope: disposed');
});
