import { beforeEach, expect, test, vi } from 'vitest';
import type { MediaConnState } from '@/services/call-media/connection-state';
import { didNamed } from '../../../test/did-named';
import type { RoomToken, TokenSigner } from './room-token';
import { createSelfConnect } from './self-connect';
import { createSfuConnect } from './sfu-connect';
import { createSfuLocator } from './sfu-locator';

const NOW = 1_700_000_000_000;
const [ONE, OTHER] = ['A'.repeat(22), 'B'.repeat(22)];
const candidateOf = (peerId: string) => ({ peerId, wsUrl: `wss://${peerId}/rtc`, apiUrl: '' });

beforeEach(() => {
  vi.spyOn(console, 'warn').mockReturnValue();
  vi.spyOn(console, 'log').mockReturnValue();
});

function createMedia() {
  let tell: (state: MediaConnState) => void = () => {};
  return {
    say: (state: MediaConnState) => tell(state),
    prepare: vi.fn(async () => ({ setKey: vi.fn(), dispose() {} })),
    connect: vi.fn(async (_wsUrl: string, _jwt: string, _meetingId: string) => {}),
    disconnect: vi.fn(async () => {}),
    promoteStandby: vi.fn(async () => true),
    onConnectionState(listener: typeof tell) {
      tell = listener;
      return () => {};
    },
  };
}

function setUp() {
  const media = createMedia();
  const connect = createSfuConnect(media);
  const enter = (meetingId: string, changes: object = {}) => {
    const video = { room: meetingId, roomJoin: true };
    const claims = JSON.stringify({ identity: 'me', exp: NOW, video });
    const jwt = `e30.${btoa(claims)}.c2ln`;
    return connect.connectMeetingMedia({
      meetingId,
      identity: 'me',
      peerId: 'sfu',
      ticket: { jwt, wsUrl: 'wss://sfu', identity: 'me', expiresAtMs: BigInt(NOW + 1) },
      signal: new AbortController().signal,
      now: NOW,
      onKeyProvider: async () => {},
      ...changes,
    });
  };
  return { ...connect, media, enter };
}

test('microphone and camera belong to one meeting, until it leaves them', async () => {
  const { enter, getConnSnapshot, disconnectFromSfuIfMeeting, media } = setUp();
  const idle = getConnSnapshot();
  await expect(enter(ONE, { now: NOW + 1 })).rejects.toThrow('expired');
  expect(getConnSnapshot()).toBe(idle);

  await enter(ONE);
  expect(getConnSnapshot()).toMatchObject({ state: 'connected', meetingId: ONE, attempt: 1 });
  await expect(enter(OTHER)).rejects.toThrow('another meeting');
  expect(await disconnectFromSfuIfMeeting(OTHER)).toBe(false);

  media.say('reconnecting');
  expect(getConnSnapshot().state).toBe('reconnecting');
  media.say('failed');
  expect(getConnSnapshot().state).toBe('reconnecting');
  media.say('connected');
  media.say('failed');
  expect(getConnSnapshot()).toMatchObject({ state: 'failed', error: '[connect] 连接中断' });

  expect(await disconnectFromSfuIfMeeting(ONE)).toBe(true);
  expect(getConnSnapshot()).toBe(idle);
  await enter(OTHER);
});

test.each<[string, (phone: ReturnType<typeof setUp>, stop: AbortController) => unknown]>([
  ['its keys fail', () => Promise.reject(new Error('no keys'))],
  ['it is canceled', (_, stop) => stop.abort()],
  ['somebody leaves meanwhile', ({ disconnectFromSfu }) => disconnectFromSfu()],
])('no room is entered when %s, and the next meeting can have it', async (_, act) => {
  const phone = setUp();
  const stop = new AbortController();
  const onKeyProvider = async () => void (await act(phone, stop));
  await expect(phone.enter(ONE, { signal: stop.signal, onKeyProvider })).rejects.toThrow();
  expect(phone.media.connect).not.toHaveBeenCalled();
  expect(phone.media.disconnect).toHaveBeenCalledOnce();
  expect(phone.getConnSnapshot().state).toBe('idle');
  await phone.enter(OTHER);
});

test('whoever waits in the room either gets to speak or leaves', async () => {
  const { enter, promoteStandbyMedia, media } = setUp();
  await enter(ONE, { standby: true });
  expect(media.connect.mock.lastCall).toContainEqual({ standby: true });
  expect(await promoteStandbyMedia(OTHER, 1)).toBe(false);
  expect(await promoteStandbyMedia(ONE, 1)).toBe(true);
  expect(media.disconnect).not.toHaveBeenCalled();
  media.promoteStandby.mockRejectedValueOnce(new Error('gone'));
  expect(await promoteStandbyMedia(ONE, 1)).toBe(false);
  expect(media.disconnect).toHaveBeenCalledOnce();
});

function setUpAlone(names = ['a', 'b']) {
  const phone = setUp();
  const failed = new Set<string>();
  const candidates = names.map(candidateOf);
  const tokens = {
    get: vi.fn(async ([sfu]: readonly { peerId: string }[]) => sfu as unknown as RoomToken),
    invalidate: vi.fn(),
  };
  const { connectToSfu } = createSelfConnect({
    room: phone.room,
    discoverCandidates: async () => candidates,
    selector: {
      prewarm: async () => {},
      select: async () => candidates.find(({ peerId }) => !failed.has(peerId)),
      reportFailure: (peerId) => void failed.add(peerId),
    },
    tokens: tokens as never,
  });
  const enterAlone = (meetingId: string, changes: object = {}) =>
    connectToSfu({ meetingId, senderDid: didNamed('me'), signer: {} as TokenSigner, ...changes });
  return { ...phone, enterAlone, tokens };
}

test('without a meeting the next server is tried, once for all who ask', async () => {
  const { enterAlone, media, tokens, getConnSnapshot } = setUpAlone();
  media.connect.mockRejectedValueOnce(new Error('no way'));
  const [first, second] = await Promise.all([enterAlone(ONE), enterAlone(ONE)]);
  expect(first).toBe(second);
  expect(first.peerId).toBe('b');
  expect(getConnSnapshot()).toMatchObject({ state: 'connected', peerId: 'b', attempt: 2 });
  expect(tokens.invalidate).toHaveBeenCalledWith(ONE, didNamed('me'));
  expect(await enterAlone(ONE)).toBe(first);
  expect(tokens.get).toHaveBeenCalledTimes(2);

  await enterAlone(OTHER);
  expect(getConnSnapshot()).toMatchObject({ state: 'connected', meetingId: OTHER });
  expect(media.disconnect).toHaveBeenCalledTimes(2);
});

test.each<[string, string[], object, string]>([
  ['there is none', [], {}, '没有可用的 SFU 候选'],
  ['all fail', ['a', 'b'], {}, 'no way'],
  ['the pinned one fails', ['a'], { pinned: candidateOf('x') }, '钉定节点 x 连接失败'],
])('connecting fails with what it was about when %s', async (_, names, changes, message) => {
  const { enterAlone, media, getConnSnapshot } = setUpAlone(names);
  media.connect.mockRejectedValue(new Error('no way'));
  await expect(enterAlone(ONE, changes)).rejects.toMatchObject({
    code: 'ERR_UPSTREAM',
    message: expect.stringContaining(message),
  });
  expect(getConnSnapshot()).toMatchObject({
    state: 'failed',
    error: expect.stringContaining(message),
  });
});

test.each<[string, string[] | Error, string[], string | undefined, string | null]>([
  ['the only one that relays know', ['a'], ['s'], undefined, 'a'],
  ['the best of several', ['a', 'b'], [], 'b', 'b'],
  ['the first when none answers', ['a', 'b'], [], undefined, 'a'],
  ['a configured one when relays fail', new Error('gone'), ['s'], undefined, 's'],
  ['a configured one when relays know none', [], ['s'], undefined, 's'],
  ['none', [], [], undefined, null],
])('locates %s', async (_, known, configured, best, located) => {
  const select = vi.fn(async () => (best ? candidateOf(best) : undefined));
  const nothing = { invalidate() {}, isFresh: () => false, prewarm: async () => {} };
  const warm = vi.fn(async () => {});
  const { locateSfu, prewarmSfu } = createSfuLocator({
    directory: {
      ...nothing,
      async get() {
        if (known instanceof Error) throw known;
        return { candidates: known.map(candidateOf), rejected: [], ttlSeconds: 0 };
      },
    },
    staticCandidates: () => configured.map(candidateOf),
    selector: { ...nothing, select },
    networkPrewarmer: { ...nothing, warm },
    controlPrewarmer: { ...nothing, warm },
  });
  if (located) {
    expect(await locateSfu()).toEqual({ peerId: located, wsUrl: `wss://${located}`, apiUrl: '' });
  } else await expect(locateSfu()).rejects.toMatchObject({ code: 'ERR_UPSTREAM' });
  await prewarmSfu();
  expect(warm).toHaveBeenCalledTimes(located ? 2 : 0);
});
