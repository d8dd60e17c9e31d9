import { bytesToHex, hexToBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { configureBuild } from '@/core/build-config';
import {
  createMeetingEnvelopeCodec,
  type MeetingEnvelopeCodec,
} from '@/services/call/meeting-envelope-codec';
import { restoreMeetingAnswers } from '@/services/call/signals/meeting-answers';
import type { MediaConnState } from '@/services/call-media/connection-state';
import { createSfuConnect } from '@/services/sfu/sfu-connect';
import { locateSfu } from '@/services/sfu/sfu-connection';
import {
  CtrlAction,
  EndReason,
  InviteWindow,
  MeetingKind,
  MeetingState,
  ResultCode,
  SignalType,
  Snapshot,
} from '@/services/wire/gen/signal-v1-meeting';
import { enterRoom, newMeetingId } from '../../../localnet/meetings/test-device';
import { type LocalNetwork, startLocalNetwork } from '../../../localnet/network';
import { registerPhone, type TestPhone } from '../../../localnet/test-phone';
import { didNamed } from '../../../test/did-named';
import { createMeetingChannel } from './meeting-channel';
import { MeetingChannelError } from './meeting-error';
import { createMeetingRuntimes, type MeetingRuntime } from './meeting-runtime';
import { createOneToOneMeetings } from './one-to-one-meetings';

const { SIGNAL_TYPE_RINGING, SIGNAL_TYPE_ACCEPT, SIGNAL_TYPE_HANGUP, SIGNAL_TYPE_REJECT } =
  SignalType;

let network: LocalNetwork;
let ann: Phone;
let ben: Phone;

beforeAll(async () => {
  network = await startLocalNetwork();
  configureBuild(network.config);
  // Phones join a meeting only after loading which invites their user has answered.
  await restoreMeetingAnswers({ get: async () => null, set: async () => {} });
  vi.spyOn(console, 'warn').mockReturnValue();
  vi.spyOn(console, 'log').mockReturnValue();
  [ann, ben] = [
    createPhone(await registerPhone(network, 'ann@example.com')),
    createPhone(await registerPhone(network, 'ben@example.com')),
  ];
});
afterAll(() => network.stop());

type Phone = ReturnType<typeof createPhone>;

/** A media client that enters rooms but neither sends nor receives anything. */
function createMedia() {
  let room:
    | { name: string; isLoud?: boolean; socket: Awaited<ReturnType<typeof enterRoom>> }
    | undefined;
  const hear = new Set<(state: MediaConnState) => void>();
  return {
    get raw() {
      return room ? ({ name: room.name, isLoud: room.isLoud } as never) : null;
    },
    prepare: async () => ({ setKey: vi.fn(), dispose() {} }),
    async connect(wsUrl: string, jwt: string, name: string, { isLoud }: { isLoud?: boolean } = {}) {
      const socket = await enterRoom({ wsUrl, jwt, identity: '', expiresAtMs: 0n });
      room = { name, isLoud, socket };
    },
    async disconnect() {
      room?.socket.close();
      room = undefined;
    },
    promoteStandby: async () => true,
    onConnectionState(listener: (state: MediaConnState) => void) {
      hear.add(listener);
      return () => void hear.delete(listener);
    },
    connectionStateSnapshot: (): MediaConnState => (room ? 'connected' : 'idle'),
    connectionQualitySnapshot: () => [],
    silenceCallAudio: vi.fn(),
  };
}

/** A phone that sends the text "sealed" in place of each encrypted call signal. */
function createPhone({ didText: did, device, signer, grant }: TestPhone) {
  const media = createMedia();
  const sfu = createSfuConnect(media);
  const selector = { expire: vi.fn(), reportFailure: vi.fn() };
  const createMeetingRuntime = createMeetingRuntimes({
    createMeetingChannel,
    sfu,
    selector,
    media,
    nowMonotonic: () => performance.now(),
  });
  const hex = (base64: string) => bytesToHex(Buffer.from(base64, 'base64'));
  const identity = {
    self: { did, deviceId: Uint8Array.from(Buffer.from(device.deviceId, 'base64')) },
    clientVersion: '0.6.1',
    signer,
    grant: { signerPub: hex(grant.signerPub), did, sigAcctIK: hex(grant.sigAcctIk) },
  };
  const codec: Pick<MeetingEnvelopeCodec, 'seal' | 'open' | 'dispose'> = {
    seal: async () => utf8ToBytes('sealed'),
    open: async () => null,
    dispose: vi.fn(),
  };
  const meetings = createOneToOneMeetings({
    createMeetingRuntime,
    identity,
    codec: () => codec as MeetingEnvelopeCodec,
  });
  return { did, media, sfu, selector, identity, createMeetingRuntime, meetings, codec };
}

const keys = async () => {};

/** Starts a call: Ann is in the room, and Ben's phone knows of the call. */
async function ring() {
  const id = newMeetingId();
  const { apiUrl, peerId } = await locateSfu({ meetingId: id });
  const created = await ann.meetings.open(id, ben.did, apiUrl, peerId, true);
  expect(created.state).toBe(MeetingState.MEETING_STATE_RINGING);
  await ann.meetings.connect(id, keys);
  const invite = await vi.waitFor(() => ann.meetings.invite(id, ben.did));
  expect(await ann.meetings.invite(id, ben.did)).toEqual(invite);

  const seen: (Snapshot | undefined)[] = [];
  ben.meetings.subscribe((meeting, snapshot) => meeting === id && seen.push(snapshot));
  await ben.meetings.open(id, ann.did, apiUrl, peerId, false);
  await ben.meetings.signal(id, SIGNAL_TYPE_RINGING);
  return { id, apiUrl, peerId, invite, seen };
}

test('a call is found, rings, is answered from standby, and leaves nothing behind', async () => {
  const { id, seen } = await ring();
  expect(await ben.meetings.standby(id, keys)).toBe(true);
  await ben.meetings.signal(id, SIGNAL_TYPE_ACCEPT, ben.meetings.now(id));
  await ben.meetings.connect(id, keys);
  await expect
    .poll(() => ann.meetings.snapshot(id))
    .toMatchObject({
      state: MeetingState.MEETING_STATE_ACTIVE,
      answeredBy: { did: ben.did },
      mediaMembers: [{ connected: true }, { connected: true }],
    });
  expect(ben.sfu.getConnSnapshot()).toMatchObject({ state: 'connected', meetingId: id });

  await ann.meetings.signal(id, SIGNAL_TYPE_HANGUP);
  await expect
    .poll(() => seen.at(-1))
    .toMatchObject({
      state: MeetingState.MEETING_STATE_ENDED,
      endReason: EndReason.END_REASON_HANGUP,
    });
  await expect.poll(() => [ann.media.raw, ben.media.raw]).toEqual([null, null]);
  expect(ben.media.silenceCallAudio).toHaveBeenCalledWith(id);
  expect(ben.codec.dispose).toHaveBeenCalled();
  expect(ben.sfu.getConnSnapshot().state).toBe('idle');
  await Promise.all([ann.meetings.close(id), ben.meetings.close(id)]);
  for (const { selector } of [ann, ben]) expect(selector.expire).not.toHaveBeenCalled();
});

test('the room is entered at the next try, and the channel comes back by itself', async () => {
  const { id } = await ring();
  await ben.meetings.signal(id, SIGNAL_TYPE_ACCEPT, ben.meetings.now(id));
  const bringRoomsBack = await network.takeAway('rooms');
  await expect(ben.meetings.connect(id, keys)).rejects.toThrow();
  await bringRoomsBack();
  await ben.meetings.connect(id, keys);

  const { channel } = ben.meetings.session(id).runtime;
  const bringChannelsBack = await network.takeAway('control channels');
  await expect.poll(channel.getStatus).toBe('reconnecting');
  await bringChannelsBack();
  await expect.poll(channel.getStatus).toBe('ready');
  expect(ben.meetings.snapshot(id)?.state).toBe(MeetingState.MEETING_STATE_ACTIVE);
  await Promise.all([ann.meetings.dispose(), ben.meetings.dispose()]);
  expect(ben.media.raw).toBeNull();
});

test('hanging up waits neither for a room nor for a channel that says nothing', async () => {
  const { id } = await ring();
  const { runtime } = ben.meetings.session(id);
  await ben.meetings.signal(id, SIGNAL_TYPE_ACCEPT, ben.meetings.now(id));
  const leave = ben.media.disconnect;
  const connect = vi.spyOn(ben.media, 'connect').mockImplementation(
    () =>
      new Promise((_, reject) => {
        ben.media.disconnect = async () => reject(new Error('left'));
      }),
  );
  const connecting = ben.meetings.connect(id, keys);
  const isLeft = expect(connecting).rejects.toThrow('canceled');
  await vi.waitFor(() => expect(connect).toHaveBeenCalled());
  const request = vi.spyOn(runtime.channel, 'request').mockReturnValue(new Promise(() => {}));
  void ben.meetings.close(id);
  await isLeft;
  expect(request).toHaveBeenCalledOnce();
  expect(ben.sfu.getConnSnapshot().state).toBe('idle');

  ben.media.disconnect = leave;
  connect.mockRestore();
  runtime.channel.close();
  await ann.meetings.close(id);
});

test('a channel that breaks loses neither an invitation nor a goodbye', async () => {
  const id = newMeetingId();
  const { apiUrl, peerId } = await locateSfu({ meetingId: id });
  await ann.meetings.open(id, ben.did, apiUrl, peerId, true);
  await ann.meetings.connect(id, keys);
  await expect.poll(() => ann.meetings.snapshot(id)?.mediaMembers[0]?.connected).toBe(true);
  const { channel } = ann.meetings.session(id).runtime;
  const ask = channel.request;
  vi.spyOn(channel, 'request').mockImplementationOnce(async (command) => {
    await ask(command);
    throw new MeetingChannelError('DISCONNECTED', 'the answer was lost');
  });
  const invite = await ann.meetings.invite(id, ben.did);
  expect(ann.meetings.snapshot(id)?.invitations).toEqual([invite]);

  await ben.meetings.open(id, ann.did, apiUrl, peerId, false);
  ann.selector.expire.mockClear();
  const bringBack = await network.takeAway('control channels');
  await expect.poll(channel.getStatus).toBe('reconnecting');
  const closing = ann.meetings.close(id);
  // If the user hangs up while the connection to the media server is lost, the next call has to
  // check again which servers are running.
  expect(ann.selector.expire).toHaveBeenCalled();
  await bringBack();
  await closing;
  await expect.poll(() => ben.meetings.snapshot(id)?.endReason).toBe(EndReason.END_REASON_CANCELED);
  await ben.meetings.close(id);
});

test.each<[string, SignalType[], EndReason]>([
  ['declined', [SIGNAL_TYPE_REJECT], EndReason.END_REASON_REJECTED],
  ['answered and hung up', [SIGNAL_TYPE_ACCEPT, SIGNAL_TYPE_REJECT], EndReason.END_REASON_HANGUP],
])('a call that is %s without a connection ends once it is back', async (_, signals, reason) => {
  const { id } = await ring();
  const { channel } = ben.meetings.session(id).runtime;
  const refusal = signals.pop() ?? SIGNAL_TYPE_REJECT;
  for (const signal of signals) await ben.meetings.signal(id, signal, ben.meetings.now(id));
  const bringBack = await network.takeAway('control channels');
  await expect.poll(channel.getStatus).toBe('reconnecting');
  await expect(ben.meetings.signal(id, refusal)).rejects.toMatchObject({ code: 'DISCONNECTED' });
  const closing = ben.meetings.close(id);
  await bringBack();
  await closing;
  await expect.poll(() => ann.meetings.snapshot(id)?.endReason).toBe(reason);
  await ann.meetings.close(id);
});

test('closing a call that rings ends it for the other, and opening it meanwhile fails', async () => {
  const { id, apiUrl, peerId, seen } = await ring();
  await ann.meetings.close(id);
  await expect.poll(() => seen.at(-1)?.endReason).toBe(EndReason.END_REASON_CANCELED);
  await ben.meetings.close(id);

  const opening = ann.meetings.open(newMeetingId(), ben.did, apiUrl, peerId, true);
  const isClosed = expect(opening).rejects.toThrow('closed');
  ann.selector.expire.mockClear();
  await ann.meetings.dispose();
  await isClosed;
  expect(ann.selector.expire).toHaveBeenCalledOnce();
});

test.each([
  { seconds: 1, blamed: [] },
  { seconds: 6, blamed: [['dead']] },
])('a server that took no call for $seconds s is blamed: $blamed', async ({ seconds, blamed }) => {
  const nowhere = 'http://127.0.0.1:9/sfu/v1';
  const opening = ann.meetings.open(newMeetingId(), ben.did, nowhere, 'dead', true);
  const isClosed = expect(opening).rejects.toThrow('closed');
  const later = performance.now() + seconds * 1000;
  const clock = vi.spyOn(performance, 'now').mockReturnValue(later);
  onTestFinished(() => clock.mockRestore());
  ann.selector.reportFailure.mockClear();
  await ann.meetings.dispose();
  await isClosed;
  expect(ann.selector.reportFailure.mock.calls).toEqual(blamed);
});

test('a server that refuses a new call is blamed at once', async () => {
  const { id, apiUrl, peerId } = await ring();
  await Promise.all([ann, ben].map(({ meetings }) => meetings.close(id)));
  ann.selector.reportFailure.mockClear();
  const repeated = ann.meetings.open(id, ben.did, apiUrl, peerId, true);
  await expect(repeated).rejects.toThrow('meeting error');
  expect(ann.selector.reportFailure.mock.calls).toEqual([[peerId]]);
});

test('a server that takes a call, but lets nobody into its room, is blamed', async () => {
  const id = newMeetingId();
  const { apiUrl, peerId } = await locateSfu({ meetingId: id });
  await ann.meetings.open(id, ben.did, apiUrl, peerId, true);
  ann.selector.reportFailure.mockClear();
  vi.spyOn(ann.media, 'connect').mockRejectedValueOnce(new Error('no room'));
  await expect(ann.meetings.connect(id, keys)).rejects.toThrow('no room');
  await ann.meetings.session(id).runtime.dispose();
  expect(ann.selector.reportFailure.mock.calls).toEqual([[peerId]]);
});

test('a call that is canceled while its room opens blames no server', async () => {
  const id = newMeetingId();
  const { apiUrl, peerId } = await locateSfu({ meetingId: id });
  await ann.meetings.open(id, ben.did, apiUrl, peerId, true);
  const { channel } = ann.meetings.session(id).runtime;
  ann.selector.reportFailure.mockClear();
  vi.spyOn(ann.media, 'connect').mockImplementationOnce(async () => {
    await ann.meetings.signal(id, SignalType.SIGNAL_TYPE_CANCEL);
    throw new Error('canceled');
  });
  await expect(ann.meetings.connect(id, keys)).rejects.toThrow('canceled');
  await expect.poll(channel.getStatus).toBe('closed');
  expect(ann.selector.reportFailure).not.toHaveBeenCalled();
});

test('nobody is warned of a call that is declined, or that both end at once', async () => {
  const declined = await ring();
  const ended = createMeetingEnvelopeCodec({} as never);
  ended.dispose();
  const open = vi.spyOn(ann.codec, 'open').mockImplementationOnce(ended.open);
  vi.mocked(console.warn).mockClear();
  await ben.meetings.signal(declined.id, SIGNAL_TYPE_REJECT);
  await expect
    .poll(() => ann.meetings.snapshot(declined.id)?.endReason)
    .toBe(EndReason.END_REASON_REJECTED);
  expect(open).toHaveBeenCalled();

  const { id } = await ring();
  await Promise.all([ann, ben].map(({ meetings }) => meetings.close(id)));
  const warnings = vi.mocked(console.warn).mock.calls.map(([text]) => text);
  expect(warnings).not.toContainEqual(expect.stringContaining('[1v1-meeting]'));
  await Promise.all([ann, ben].map(({ meetings }) => meetings.dispose()));
});

test('who is removed from a meeting leaves at once, with all that belongs to it', async () => {
  const { apiUrl, peerId } = await locateSfu();
  const common = { meetingId: newMeetingId(), apiUrl, peerId, onKeyProvider: keys };
  const create = { kind: MeetingKind.MEETING_KIND_GROUP };
  const version = { clientVersion: '0.6.0' };
  const host = ann.createMeetingRuntime({ ...ann.identity, ...version, ...common, create });
  await host.channel.open();
  await host.connectMedia();
  const inviteId = new Uint8Array(16).fill(7);
  const invite = () =>
    host.channel.request({
      startInvite: { operation: host.channel.operation(), inviteId, inviteeDids: [ben.did] },
    });
  const invited = (await vi.waitFor(invite)).result?.invite;

  const guest = ben.createMeetingRuntime({ ...ben.identity, ...version, ...common });
  await guest.channel.open();
  await expect(guest.connectMedia()).rejects.toThrow('not an admitted member');
  await guest.channel.request({
    signal: {
      operation: guest.channel.operation(),
      type: SignalType.SIGNAL_TYPE_GROUP_JOIN,
      envelopes: [{ to: { did: ann.did, deviceId: new Uint8Array() }, payload: hexToBytes('00') }],
      inviteId,
      clickedAtMs: invited?.startedAtMs ?? 0n,
    },
  });
  await guest.connectMedia();
  expect(ben.media.raw).toMatchObject({ isLoud: true });

  const { CTRL_ACTION_KICK } = CtrlAction;
  await host.channel.request({
    ctrl: { operation: host.channel.operation(), action: CTRL_ACTION_KICK, targetDid: ben.did },
  });
  await expect.poll(guest.channel.getStatus).toBe('closed');
  await expect.poll(() => ben.media.raw).toBeNull();
  await expect(guest.connectMedia()).rejects.toThrow('meeting disposed');
  expect(() => guest.ownCodec(ben.codec)).toThrow('meeting disposed');
  await host.dispose();
});

const MINE = { did: didNamed('me'), deviceId: new Uint8Array(16).fill(1) };
const TABLET = { ...MINE, deviceId: new Uint8Array(16).fill(2) };

test.each<[string, Partial<Snapshot>, number, unknown]>([
  ['arrived all the same', { answeredBy: MINE }, 1, undefined],
  ['came second', { answeredBy: TABLET }, 1, ResultCode.RESULT_CODE_ANSWERED_ELSEWHERE],
  ['was lost', {}, 2, undefined],
  ['was lost until it was too late', { invitations: [] }, 1, 'DISCONNECTED'],
])('an answer that %s', async (_, found, sent, failure) => {
  const invitations = [InviteWindow.fromPartial({ acceptUntilMs: 5n })];
  const ringing = Snapshot.fromPartial({ state: MeetingState.MEETING_STATE_RINGING, invitations });
  const lost = new MeetingChannelError('DISCONNECTED', 'lost');
  const request = vi.fn().mockRejectedValueOnce(lost).mockResolvedValue({});
  const open = vi
    .fn()
    .mockResolvedValueOnce(ringing)
    .mockResolvedValue({ ...ringing, ...found });
  const channel = {
    open,
    request,
    subscribe: () => () => {},
    subscribeStatus: () => () => {},
    getStatus: () => 'reconnecting',
    getSnapshot: () => ringing,
    afterSync: async () => {},
    operation: () => ({ instanceId: MINE.deviceId, requestId: TABLET.deviceId }),
    serverNow: () => (found.invitations ? 6 : 5),
  };
  const runtime = { channel, ownCodec: (codec: unknown) => codec };
  const meetings = createOneToOneMeetings({
    createMeetingRuntime: () => runtime as unknown as MeetingRuntime,
    identity: { ...ben.identity, self: MINE },
    codec: () => ben.codec as MeetingEnvelopeCodec,
  });

  await meetings.open('id', ann.did, '', '', false);
  const answering = meetings.signal('id', SIGNAL_TYPE_ACCEPT, 1);
  if (failure) await expect(answering).rejects.toMatchObject({ code: failure });
  else await answering;
  expect(request).toHaveBeenCalledTimes(sent);
  expect(request.mock.lastCall).toEqual(request.mock.calls[0]);
});
