import { expect, test, vi } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { NOBODY } from '@/lib/received-values';
import { createConferenceAuthority } from './conference-authority';
import { type ConferenceMediaPorts, createConferenceMedia } from './create-conference-media';
import { BOB, HOST, MEETING, SELF, startGroupMeeting } from './group-meeting-fixture';

type Person = { did: string; isLocal?: boolean; audioEnabled?: boolean; videoEnabled?: boolean };

function setUp({ numParticipants = 0 } = {}) {
  vi.useFakeTimers();
  const meeting = startGroupMeeting();
  const { store, session } = meeting;
  session.runtime.connectMedia.mockResolvedValue({ token: { numParticipants } });
  const listeners = new Map<string, (value: unknown) => void>();
  const on = (name: string) => (listener: (value: never) => void) => {
    listeners.set(name, listener as (value: unknown) => void);
    return () => void listeners.delete(name);
  };
  let present: readonly Person[] = [{ did: SELF }, { did: HOST }];
  const received: string[] = [];
  const media = {
    onConnectionState: on('state'),
    onConnectionQuality: on('quality'),
    onParticipantChange: on('participants'),
    onActiveSpeakers: on('speakers'),
    connectionStateSnapshot: () => 'connected',
    isCutOff: vi.fn(() => false),
    connectionQualitySnapshot: () => [],
    participantsSnapshot: () =>
      present.map(({ did, isLocal = did === SELF, audioEnabled = false, videoEnabled = false }) => {
        return { did, identity: `${did}#1`, isLocal, audioEnabled, videoEnabled };
      }),
    setAudioSubscription: (identity: string, on: boolean) =>
      void received.push(`audio ${identity.at(-3)} ${on}`),
    setVideoSubscription: (identity: string, on: boolean, quality = '') =>
      void received.push(`video ${identity.at(-3)} ${on} ${quality}`.trim()),
    publishLocal: vi.fn(async () => {}),
    unpublishLocal: vi.fn(async () => {}),
  };
  const door = { userTurnsOn: vi.fn(), leave: vi.fn() };
  const distributor = { setParticipants: vi.fn() };
  const sfu = { disconnectFromSfu: vi.fn(), disconnectFromSfuIfMeeting: vi.fn(async () => true) };
  const host = { releaseConferenceHost: vi.fn(), buildConferenceHost: vi.fn() };
  const permissions = { ensureMicrophone: async () => true, ensureCamera: async () => false };
  const conference = createConferenceMedia({
    ...{ store, media, door, sfu, host, permissions },
    authority: createConferenceAuthority({ store }),
    runtimes: { conferenceRuntime: () => ({ session, distributor }) },
    audioRoute: {
      startConferenceAudioRoute() {},
      stopConferenceAudioRoute() {},
      selectConferenceAudioRoute: async () => true,
    },
    requestConferenceSpeaker: async () => {},
    serverTimeNow: () => 0,
  } as unknown as ConferenceMediaPorts);

  return {
    ...{ ...meeting, conference, distributor, sfu, host, media, received },
    memberOf: (did: string) => meeting.members().find((member) => member.did === did),
    tell: (event: string, value?: unknown) => listeners.get(event)?.(value),
    enter(...people: Person[]) {
      present = people.some(({ did }) => did === SELF) ? people : [{ did: SELF }, ...people];
      listeners.get('participants')?.(undefined);
    },
  };
}

test('the room shows who has microphone and camera on, among the members', async () => {
  const { conference, store, memberOf, enter, tell, distributor, received } = setUp();
  expect(await conference.connectConference(MEETING)).toBe('ok');
  enter({ did: HOST, audioEnabled: true, videoEnabled: true }, { did: BOB });
  expect(memberOf(HOST)).toMatchObject({ micOn: true, videoOn: true });
  expect([memberOf(BOB), store.conferenceState().conn]).toEqual([undefined, 'connected']);
  const withKeys = new Set(distributor.setParticipants.mock.lastCall?.[0]);
  expect(withKeys).toEqual(new Set([SELF, HOST, BOB]));
  expect(received).toEqual(['video 2 true high']);
  tell('speakers', [`${HOST}#1`]);
  expect(memberOf(HOST)?.speaking).toBe(true);
  tell('state', 'failed');
  expect(store.conferenceState().conn).toBe('reconnecting');
});

test('who has a camera on is always received, and large only where it is seen so', async () => {
  const { conference, enter, say, received } = setUp();
  const others = ['4', '5', '6', '7', '8'].map((digit) => canonicalDid(digit.repeat(32)));
  const filming = others.map((did) => ({ did, videoEnabled: true }));
  await conference.connectConference(MEETING);
  say([SELF, ...others].map((did) => ({ did })));
  enter(...filming);
  const [first, ...rest] = received;
  expect([first, rest]).toEqual([
    'video 4 true high',
    ['5', '6', '7', '8'].map((digit) => `video ${digit} true medium`),
  ]);
  enter(...filming.map((person, index) => ({ ...person, videoEnabled: index > 0 })));
  enter(...filming);
  conference.setConferenceViewMode('stage', others[4] ?? NOBODY);
  conference.setConferenceViewMode('list', null);
  expect(received.length).toBeGreaterThan(5);
  expect(received.filter((line) => line.includes('false'))).toEqual([]);
});

test.each([
  { when: 'before the channel names them', isBack: false },
  { when: 'while the channel is away', isBack: true },
])('whoever comes $when shows with their devices', async ({ isBack }) => {
  const { conference, memberOf, enter, say } = setUp();
  await conference.connectConference(MEETING);
  enter({ did: HOST }, { did: BOB, videoEnabled: true });
  say([{ did: SELF }, { did: HOST }, { did: BOB }], {}, isBack);
  expect(memberOf(BOB)).toMatchObject({ videoOn: true });
});

test.each([
  { videoEnabled: false, text: '你已被主持人静音' },
  { videoEnabled: true, text: '主持人已将你静音，并关闭了你的摄像头' },
  { videoEnabled: true, isPictureFirst: true, text: '主持人已将你静音，并关闭了你的摄像头' },
])('who is muted reads what ended: %o', async ({ videoEnabled, isPictureFirst, text }) => {
  const { conference, store, media, enter, say } = setUp();
  await conference.connectConference(MEETING);
  enter({ did: SELF, videoEnabled });
  if (isPictureFirst) enter({ did: SELF });
  say([{ did: SELF, publishAllowed: false }]);
  expect(store.conferenceState().notice?.text).toBe(text);
  expect(media.unpublishLocal.mock.calls).toEqual([['audio'], ['video']]);
  // The user has tapped just before, but the server let this device into the room only now.
  expect(await conference.setConferenceMedia('audio', true)).toMatchObject({ ok: false });
});

test('no other device that the server gives to the user hides that they are heard', async () => {
  const { conference, memberOf, enter } = setUp();
  await conference.connectConference(MEETING);
  enter({ did: SELF, audioEnabled: true }, { did: SELF, isLocal: false });
  expect(memberOf(SELF)).toMatchObject({ isSelf: true, micOn: true });
});

test('a lost link shows until it is back', async () => {
  const { conference, memberOf, tell, say } = setUp();
  await conference.connectConference(MEETING);
  const quality = (name: string) =>
    tell('quality', { meetingId: MEETING, did: HOST, quality: name });
  quality('lost');
  expect(memberOf(HOST)).toMatchObject({ weak: true, mediaLost: true, reconnecting: true });
  say([{ did: SELF }, { did: HOST, connected: false }]);
  quality('good');
  expect(memberOf(HOST)).toMatchObject({ weak: false, mediaLost: false, reconnecting: true });
});

test('shows that the own line is cut off before the room notices, and that it is back', async () => {
  const { conference, store, media } = setUp();
  await conference.connectConference(MEETING);
  for (const isCutOff of [true, false]) {
    media.isCutOff.mockReturnValue(isCutOff);
    vi.advanceTimersToNextTimer();
    expect(store.conferenceState().conn).toBe(isCutOff ? 'reconnecting' : 'connected');
  }
});

test('a picture stays while its link is down, and goes if the camera is off after that', async () => {
  const { conference, memberOf, enter, say } = setUp();
  await conference.connectConference(MEETING);
  enter({ did: HOST, videoEnabled: true });
  say([{ did: SELF }, { did: HOST, connected: false }]);
  enter({ did: HOST });
  expect(memberOf(HOST)).toMatchObject({ reconnecting: true, videoOn: true });
  say([{ did: SELF }, { did: HOST }]);
  vi.runOnlyPendingTimers();
  expect(memberOf(HOST)).toMatchObject({ reconnecting: false, videoOn: false });
});

test('whom the user has silenced stays silent after coming back into the room', async () => {
  const { conference, store, enter, received } = setUp();
  await conference.connectConference(MEETING);
  store.toggleLocalMute(HOST);
  conference.applyConferenceLocalMute();
  enter();
  enter({ did: HOST });
  store.toggleLocalMute(HOST);
  conference.applyConferenceLocalMute();
  expect(received).toEqual(['audio 2 false', 'audio 2 false', 'audio 2 true']);
});

test.each([
  { why: 'the room is full', numParticipants: 20, result: 'room-full' },
  { why: 'the connection fails', fail: true, result: 'failed' },
  { why: 'the meeting has ended meanwhile', end: true, result: 'failed' },
])('$why: $result', async ({ numParticipants, fail, end, result }) => {
  const { conference, store, session, sfu, host } = setUp({ numParticipants });
  if (fail) session.runtime.connectMedia.mockRejectedValue(new Error('no way'));
  const connected = conference.connectConference(MEETING);
  if (end) store.endConference();
  expect(await connected).toBe(result);
  expect(host.buildConferenceHost).not.toHaveBeenCalled();
  expect(sfu.disconnectFromSfu).toHaveBeenCalledTimes(numParticipants ? 1 : 0);
  expect(sfu.disconnectFromSfuIfMeeting).toHaveBeenCalledTimes(end ? 1 : 0);
});

test('a device is turned on only with permission, and for the meeting that asked', async () => {
  const { conference, store, media } = setUp();
  expect(await conference.setConferenceMedia('video', true)).toEqual({ ok: false, denied: true });
  expect(await conference.setConferenceMedia('audio', true)).toEqual({ ok: true });
  const late = conference.setConferenceMedia('audio', true);
  store.endConference();
  expect(await late).toEqual({ ok: false, denied: false });
  expect(media.publishLocal).toHaveBeenCalledTimes(1);
});

test('whoever turns the microphone off while the permission is asked for is not heard', async () => {
  const { conference, media } = setUp();
  const on = conference.setConferenceMedia('audio', true);
  await conference.setConferenceMedia('audio', false);
  await on;
  expect(media.publishLocal).not.toHaveBeenCalled();
  await conference.setConferenceMedia('audio', true);
  expect(media.publishLocal).toHaveBeenCalledTimes(1);
});

test('nothing reaches the store after the release', async () => {
  const { conference, store, tell, members, say } = setUp();
  await conference.connectConference(MEETING);
  expect(await conference.setConferenceSpeaker(true)).toBe(true);
  expect(await conference.disconnectEndedConference(MEETING)).toBe(true);
  tell('state', 'idle');
  say([{ did: SELF }]);
  expect([members().length, store.conferenceState().conn]).toEqual([2, 'connected']);
  expect(await conference.setConferenceSpeaker(true)).toBe(false);
});
