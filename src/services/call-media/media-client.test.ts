import { expect, onTestFinished, test, vi } from 'vitest';
import { readDiagLog } from '@/diagnostics/push-diag-log';
import { canonicalDid } from '@/lib/did';
import { chosenAudioOutput } from '@/platform/calls/audio-output';
import * as media from '@/platform/calls/sfu-media.node';
import type { SfuParticipant } from '@/platform/calls/sfu-media.types';
import { runningDevices, type SilentTrack } from '@/platform/calls/silent-room/silent-track';
import { listenOnLoopback } from '../../../localnet/loopback.ts';
import { createMediaRooms } from '../../../localnet/media-rooms/server.ts';
import { createTickets, type Rights } from '../../../localnet/media-rooms/tickets.ts';
import { createDeviceDoor } from './device-door';
import { createLiveKitClient } from './media-client';

const CALL = 'ABEiM0RVZneImaq7zN3u_w';
const ANN = canonicalDid('a'.repeat(32));
const BEN = canonicalDid('b'.repeat(32));
const ALL = { canPublish: true, canSubscribe: true };
const NONE = { canPublish: false, canSubscribe: false };
const going = new AbortController().signal;

/** A media server, and clients that know each other only through it. */
async function setUp() {
  const tickets = createTickets(Date.now);
  const rooms = createMediaRooms({ tickets });
  const http = await listenOnLoopback((_, response) => response.end(), 0, rooms.upgrade);
  const url = `ws://127.0.0.1:${http.port}`;
  onTestFinished(http.stop);
  onTestFinished(() => runningDevices.clear());
  vi.spyOn(console, 'log').mockReturnValue();
  vi.spyOn(console, 'warn').mockReturnValue();

  function createPhone(changes: Partial<typeof media> = {}) {
    const used = { ...media, ...changes };
    const door = createDeviceDoor(used);
    const client = createLiveKitClient({ missing: null, media: used, door, notify() {} });
    onTestFinished(client.disconnect);
    return Object.assign(client, { door });
  }

  const ticketOf = (identity: string, rights: Rights = ALL) =>
    tickets.write({ ...rights, room: CALL, identity }, Date.now() + 600_000);

  /** Joins the call's room. Nothing is heard until the test calls `openCallAudio`. */
  async function join(identity: string, { rights = ALL, ...changes }: Joining = {}) {
    const phone = createPhone(changes);
    phone.door.userJoins(CALL, 'video');
    await phone.prepare(identity);
    phone.gateCallAudio(CALL);
    await phone.connect(url, ticketOf(identity, rights), CALL, { standby: rights === NONE });
    return phone;
  }

  return { rooms, url, createPhone, ticketOf, join };
}

type Joining = { rights?: Rights } & Partial<typeof media>;
type Phone = Awaited<ReturnType<Awaited<ReturnType<typeof setUp>>['join']>>;

const microphoneOf = (phone: Phone) =>
  phone.raw?.localParticipant.getTrackPublication('microphone')?.track;
const heardBy = (phone: Phone, identity: string) =>
  phone.raw?.remoteParticipants.get(identity)?.getTrackPublication('microphone')?.track as
    | SilentTrack
    | undefined;

test('nobody hears anything before both are there, nor after one has hung up', async () => {
  const { join } = await setUp();
  const [ann, ben] = await Promise.all([join(`${ANN}#01`), join(`${BEN}#02`)]);
  await ann.prepareCallAudio(CALL, going);
  const annWaits = ann.waitForCallAudio(CALL, BEN, going);
  await expect.poll(() => heardBy(ben, `${ANN}#01`)?.volume).toBe(0);
  expect(microphoneOf(ann)?.mediaStreamTrack.enabled).toBe(false);

  await ben.prepareCallAudio(CALL, going);
  await Promise.all([annWaits, ben.waitForCallAudio(CALL, ANN, going)]);
  ann.openCallAudio(CALL);
  expect(microphoneOf(ann)?.mediaStreamTrack.enabled).toBe(true);
  expect(heardBy(ann, `${BEN}#02`)?.volume).toBe(1);
  expect(() => ann.openCallAudio(CALL)).toThrow('call audio gate mismatch');

  ann.silenceCallAudio('another meeting');
  expect(heardBy(ann, `${BEN}#02`)?.volume).toBe(1);
  ann.silenceCallAudio(CALL);
  expect(heardBy(ann, `${BEN}#02`)?.volume).toBe(0);
  expect(microphoneOf(ann)?.mediaStreamTrack.enabled).toBe(false);
  await expect(ann.publishLocal('audio')).rejects.toThrow('room ending');

  const heard = vi.fn();
  ann.onParticipantChange(heard);
  await ann.disconnect();
  expect(heard).toHaveBeenLastCalledWith([]);
  expect(ann.connectionStateSnapshot()).toBe('idle');
  await expect.poll(() => ben.participantsSnapshot().map(({ did }) => did)).toEqual([BEN]);
  expect(runningDevices.size).toBe(1);
});

test.each([
  { who: 'wears headphones', hasHeadset: true, output: 'earpiece' },
  { who: 'wears none', hasHeadset: false, output: 'speaker' },
])('in a meeting, whoever $who hears it there', async ({ hasHeadset, output }) => {
  const { url, createPhone, ticketOf } = await setUp();
  const session = { start: vi.fn(), stop: vi.fn(), selectOutput: vi.fn() };
  const ann = createPhone({
    loadAudioSession: async () => ({ ...session, hasHeadset: async () => hasHeadset }),
  });
  await ann.prepare(ANN);
  await ann.connect(url, ticketOf(ANN), CALL, { isLoud: true });
  expect(session.start).toHaveBeenCalledWith(true);
  expect(session.selectOutput).not.toHaveBeenCalled();
  expect(chosenAudioOutput()).toBe(output);
});

test('a microphone that restarts by itself is only heard if the call is open and the user wants it', async () => {
  const { join } = await setUp();
  const ann = await join(ANN);
  await ann.prepareCallAudio(CALL, going);
  const isHeardAfterRestart = async () => {
    await microphoneOf(ann)?.restartTrack({});
    return microphoneOf(ann)?.mediaStreamTrack.enabled;
  };
  expect(await isHeardAfterRestart()).toBe(false);
  ann.openCallAudio(CALL);
  expect(await isHeardAfterRestart()).toBe(true);
  ann.door.turnOff(CALL, 'audio');
  expect(await isHeardAfterRestart()).toBe(false);
  ann.door.leave(CALL);
  await isHeardAfterRestart();
  expect(runningDevices.size).toBe(0);
});

test('after lost connections, the others get microphone and camera as the user has left them', async () => {
  const { rooms, join } = await setUp();
  const [ann, ben] = await Promise.all([join(ANN), join(BEN)]);
  await ann.prepareCallAudio(CALL, going);
  ann.openCallAudio(CALL);
  await ann.publishLocal('video');
  const devicesOfAnn = () => {
    const { trackPublications } = ben.raw?.remoteParticipants.get(ANN) ?? {};
    const states = [...(trackPublications?.values() ?? [])].map(
      ({ kind, isMuted }) => `${kind} ${isMuted ? 'off' : 'on'}`,
    );
    return states.sort();
  };

  // Each time, the room has yet to publish both devices again.
  const whenBack = [
    () => rooms.cutOff(CALL, ANN),
    () => Promise.all([ann.unpublishLocal('audio'), ann.unpublishLocal('video')]),
  ];
  ann.onConnectionState((state) => void (state === 'connected' && whenBack.shift()?.()));
  rooms.cutOff(CALL, ANN);
  await expect.poll(() => whenBack.length).toBe(0);
  await expect.poll(devicesOfAnn).toEqual(['audio off', 'video off']);

  whenBack.push(() => {
    ann.door.userJoins(CALL, 'video');
    return Promise.all([ann.publishLocal('audio'), ann.publishLocal('video')]);
  });
  rooms.cutOff(CALL, ANN);
  await expect.poll(devicesOfAnn).toEqual(['audio on', 'video on']);
  expect(runningDevices.size).toBe(2);

  whenBack.push(() => ann.disconnect());
  rooms.cutOff(CALL, ANN);
  await expect.poll(() => runningDevices.size).toBe(0);
});

test('who was muted while it rang stays so when the call opens', async () => {
  const { join } = await setUp();
  const ann = await join(ANN);
  await ann.prepareCallAudio(CALL, going);
  await ann.unpublishLocal('audio');
  ann.openCallAudio(CALL);
  expect(microphoneOf(ann)?.mediaStreamTrack.enabled).toBe(false);
  await expect.poll(() => ann.participantsSnapshot()[0]?.audioEnabled).toBe(false);

  ann.door.userTurnsOn(CALL, 'audio');
  await ann.publishLocal('audio');
  expect(ann.participantsSnapshot()[0]?.audioEnabled).toBe(true);
});

test.each([
  ['the camera', (phone: Phone) => phone.publishLocal('video', 'front')],
  ['the microphone', (phone: Phone) => phone.prepareCallAudio(CALL, going)],
  ['a warm microphone', async (phone: Phone) => phone.warmCallAudio(CALL)],
])('%s that starts while somebody hangs up is off afterwards', async (_, start) => {
  const { join } = await setUp();
  let release = () => {};
  const released = new Promise<void>((resolve) => {
    release = resolve;
  });
  const late = () => released.then(() => media.createLocalAudioTrack());
  const ann = await join(ANN, { createLocalAudioTrack: late, createLocalVideoTrack: late });
  const started = start(ann).catch((error) => error);
  await ann.disconnect();
  release();
  await started;
  await new Promise(setImmediate);
  expect([...runningDevices]).toEqual([]);
});

test('a camera that is off stays off when it is turned round', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { join } = await setUp();
  const ann = await join(ANN);
  await ann.publishLocal('video', 'front');
  const [camera] = runningDevices;
  const restart = vi.spyOn(camera ?? expect.fail(), 'restartTrack');
  await ann.switchCamera('back');
  const resolution = expect.objectContaining({ width: 1280, height: 720 });
  expect(restart).toHaveBeenCalledWith({ facingMode: 'environment', resolution });

  // The camera is switched while it is still being turned off.
  await Promise.all([ann.unpublishLocal('video'), ann.switchCamera('front')]);
  expect(restart).toHaveBeenCalledOnce();
  ann.door.userTurnsOn(CALL, 'video');
  await ann.publishLocal('video', 'front');
  expect(restart).toHaveBeenLastCalledWith({ facingMode: 'user', resolution });
});

test('a camera that was turned off while it restarted by itself is off afterwards', async () => {
  const { join } = await setUp();
  const ann = await join(ANN);
  await ann.publishLocal('video');
  const [camera] = runningDevices;
  await ann.unpublishLocal('video');
  await camera?.restartTrack({});
  expect(camera?.mediaStreamTrack.readyState).toBe('ended');
  ann.door.userTurnsOn(CALL, 'video');
  await ann.publishLocal('video');
  expect(camera?.mediaStreamTrack).toMatchObject({ readyState: 'live', enabled: true });
});

test('a camera that cannot be turned round is off for everybody', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { join } = await setUp();
  const [ann, ben] = await Promise.all([join(ANN), join(BEN)]);
  await ann.publishLocal('video', 'front');
  const seen = () => ben.participantsSnapshot()[1]?.videoEnabled;
  await expect.poll(seen).toBe(true);
  const [camera] = runningDevices;
  vi.spyOn(camera ?? expect.fail(), 'restartTrack').mockRejectedValue(new Error('in use'));
  await expect(ann.publishLocal('video', 'back')).rejects.toThrow('in use');
  await expect.poll(seen).toBe(false);
  expect(ann.participantsSnapshot()[0]?.videoEnabled).toBe(false);
});

test('a callee on standby hears and sends only once the room lets it', async () => {
  const { rooms, join } = await setUp();
  const [ann, ben] = await Promise.all([join(ANN), join(BEN, { rights: NONE })]);
  await ann.prepareCallAudio(CALL, going);
  await expect(ben.promoteStandby(CALL, 20)).resolves.toBe(false);
  const logged = (await readDiagLog()).map(({ ctx }) => ctx);
  expect(logged).toContainEqual(expect.objectContaining({ reason: 'timeout', canPublish: false }));
  expect(heardBy(ben, ANN)).toBeUndefined();

  const promoted = ben.promoteStandby(CALL, 60_000);
  rooms.setRights(CALL, BEN, ALL);
  await expect(promoted).resolves.toBe(true);
  await ben.prepareCallAudio(CALL, going);
  await ben.waitForCallAudio(CALL, ANN, going);
  expect(runningDevices.size).toBe(2);
});

test('what nobody has encrypted is neither heard nor seen', async () => {
  const { url, ticketOf, join } = await setUp();
  const ann = await join(ANN);
  const received: string[] = [];
  ann.raw?.on('trackSubscribed', (track) => received.push(track.mediaStreamTrack.readyState));
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const server = media.createSfuRoom(media.createKeyProvider(), BEN);
  await server.connect(url, ticketOf(BEN));
  const plain = await media.createLocalVideoTrack();
  await server.localParticipant.publishTrack(plain, { source: 'camera' });

  const camera = () => ann.raw?.remoteParticipants.get(BEN)?.getTrackPublication('camera');
  await expect.poll(() => camera()?.isSubscribed).toBe(false);
  expect(camera()?.track).toBeUndefined();
  expect(received).toEqual(['ended']);
  await server.disconnect();
});

test('a wait for the other side says what is missing, and ends with the call', async () => {
  const { join } = await setUp();
  const ann = await join(ANN);
  const onSlow = vi.fn();
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const canceled = new AbortController();
  const waits = ann.waitForCallAudio(CALL, BEN, canceled.signal, onSlow);
  vi.advanceTimersByTime(5000);
  expect(onSlow.mock.calls).toEqual([['local_mic']]);
  canceled.abort();
  await expect(waits).rejects.toThrow('call audio wait canceled');
});

test('a room that is given up while it is made is never joined', async () => {
  const { rooms, url, createPhone, ticketOf } = await setUp();
  // The module never loads, as in a page that was opened before its files were replaced on the
  // server.
  const old = createPhone({ loadSfuMedia: () => new Promise(() => {}) });
  const prepared = old.prepare(ANN);
  await old.disconnect();
  await expect(prepared).rejects.toThrow();

  const phone = createPhone();
  await phone.prepare(ANN);
  const connected = phone.connect(url, ticketOf(ANN), CALL);
  await phone.disconnect();
  await expect(connected).rejects.toThrow('[livekit] connect 失败');
  expect(rooms.countPeople()).toBe(0);

  await phone.prepare(ANN);
  const states: string[] = [];
  phone.onConnectionState((state) => states.push(state));
  await expect(phone.connect(url, 'no ticket', CALL)).rejects.toThrow('[livekit] connect 失败');
  expect(states).toEqual(['connecting', 'idle', 'failed', 'idle']);
  expect(phone.raw).toBeNull();
});

test('people in a meeting see who comes, goes, speaks to them and is cut off', async () => {
  const { rooms, join } = await setUp();
  const [ann, ben] = await Promise.all([join(ANN), join(BEN)]);
  await ben.publishLocal('video', 'back');
  await expect
    .poll(() => ann.participantsSnapshot())
    .toMatchObject([
      { did: ANN, isLocal: true, videoEnabled: false },
      { did: BEN, isLocal: false, videoEnabled: true },
    ]);
  ann.setVideoSubscription(BEN, false);
  const camera = ann.raw?.remoteParticipants.get(BEN)?.getTrackPublication('camera');
  expect(camera?.track).toBeUndefined();
  expect(ann.connectionQualitySnapshot()).toHaveLength(2);

  const states: string[] = [];
  ben.onConnectionState((state) => states.push(state));
  rooms.cutOff(CALL, BEN);
  await expect.poll(() => states).toEqual(['reconnecting', 'connected']);
  await expect.poll(() => ann.participantsSnapshot()[1]?.videoEnabled).toBe(true);
  rooms.remove(CALL, BEN);
  await expect.poll(() => states.at(-1)).toBe('idle');
  expect(ann.participantsSnapshot()).toHaveLength(1);
});

test('whoever is silenced stays silent, even if the server goes on sending an unnamed sound', async () => {
  const { join } = await setUp();
  const [ann, ben] = await Promise.all([join(ANN), join(BEN)]);
  await ben.prepareCallAudio(CALL, going);
  const microphone = () => ann.raw?.remoteParticipants.get(BEN)?.getTrackPublication('microphone');
  await expect.poll(() => microphone()?.track).toBeDefined();
  const { track } = Object.assign(microphone() ?? expect.fail(), {
    source: 'unknown',
    setSubscribed() {},
  });
  for (const isHeard of [true, false]) {
    ann.setAudioSubscription(BEN, isHeard);
    expect(track).toMatchObject({ volume: isHeard ? 1 : 0 });
  }
});

test('of thousands of people that a server invents, few are listed', async () => {
  const { join } = await setUp();
  const ann = await join(ANN);
  const somebody = ann.raw?.localParticipant as unknown as SfuParticipant;
  for (let i = 0; i < 5000; i += 1) ann.raw?.remoteParticipants.set(`${i}`, somebody);
  expect(ann.participantsSnapshot().length).toBeLessThan(100);
});
