import { Encryption_Type, SignalRequest, SignalResponse, TrackType } from '@livekit/protocol';
import type { Page, WebSocketRoute } from 'playwright';
import { expect, test } from 'vitest';
import { browserPages, DECODING } from './browser-pages.ts';
import type {} from './call-page.ts';
import { ANN, BEN, CAT, EVE, expectSeen, openCallRoom } from './call-room.ts';

const NOT_WANTED = ['ERR_NOT_WANTED', 'ERR_NOT_WANTED', 'ERR_NOT_WANTED'];
/** Waits long enough for a lie to show an effect, as nothing reports that it has none. */
const takeEffect = () => new Promise((resolve) => setTimeout(resolve, 1500));

const openPage = browserPages('call-page.ts');

/** Ann is in a room whose server lies. Its owner is there too, without any key. */
async function setUp({ nameInRoom = ANN } = {}) {
  const { rooms, meetingId, joiningAs } = await openCallRoom();
  const [ann, owner] = await Promise.all([openPage(), openPage()]);
  const sockets: WebSocketRoute[] = [];
  let lie = (_message: SignalResponse['message']) => {};
  await ann.routeWebSocket(/rtc/, (socket) => {
    const server = socket.connectToServer();
    // This server goes on sending what Ann doesn't want to receive.
    socket.onMessage((message) => {
      const request = SignalRequest.fromBinary(Buffer.from(message));
      if (request.message.case !== 'subscription') server.send(message);
    });
    server.onMessage((bytes) => {
      const response = SignalResponse.fromBinary(Buffer.from(bytes));
      lie(response.message);
      socket.send(Buffer.from(response.toBinary()));
    });
    sockets.push(socket);
  });
  const enterPlainly = (identity: string) =>
    owner.evaluate((joining) => call.tap(joining), joiningAs(identity));
  await enterPlainly(EVE);
  await ann.evaluate((joining) => call.join(joining), joiningAs(ANN, nameInRoom));

  return {
    meetingId,
    ann,
    owner,
    /** Changes what the server tells Ann from now on. */
    lieBy(next: typeof lie) {
      lie = next;
    },
    /** Lets the owner enter the room under another name, still without any key. */
    enterPlainly,
    /** Opens another member of the call, who has the keys. */
    async joinAs(identity: string) {
      const page = await openPage();
      await page.evaluate((joining) => call.join(joining), joiningAs(identity));
      return page;
    },
    /** Does what the app does once the user has answered. */
    answer: () => ann.evaluate((id) => call.speak(id), meetingId),
    obey: () => ann.evaluate((id) => call.obeyServer(id), meetingId),
    /** Says that Ann's microphone and camera are not muted. */
    async unmute() {
      const sids = await ann.evaluate(() => [
        ...(call.client.raw?.localParticipant.trackPublications.keys() ?? []),
      ]);
      for (const sid of sids) {
        const message = { case: 'mute', value: { sid, muted: false } } as const;
        sockets.at(-1)?.send(Buffer.from(new SignalResponse({ message }).toBinary()));
      }
    },
    async reconnect() {
      const before = sockets.length;
      rooms.cutOff(meetingId);
      await expect.poll(() => sockets.length).toBeGreaterThan(before);
      await expect
        .poll(() => ann.evaluate(() => call.client.connectionStateSnapshot()))
        .toBe('connected');
    },
  };
}

type Scene = Awaited<ReturnType<typeof setUp>>;

const devicesOf = (page: Page) =>
  page.evaluate(() => ({ on: call.devicesOn(), records: call.records(), plays: call.plays() }));

test.each<[string, (scene: Scene) => Promise<void>]>([
  ['the user has answered', async ({ obey }) => expect(await obey()).toEqual(NOT_WANTED)],
  [
    'here is plain sound of the other person, now muted, now not',
    async ({ ann, owner }) => {
      for (const isOn of [true, false, true]) {
        await owner.evaluate((isOn) => call.speakPlainly(isOn), isOn);
        const isHeard = () =>
          ann.evaluate(() =>
            call.client
              .participantsSnapshot()
              .some((person) => !person.isLocal && person.audioEnabled),
          );
        await expect.poll(isHeard).toBe(isOn);
        await takeEffect();
      }
    },
  ],
])('while the phone rings, the server says: %s', async (_, say) => {
  const scene = await setUp();
  await say(scene);
  await takeEffect();
  expect(await devicesOf(scene.ann)).toEqual({ on: 0, records: [], plays: false });
});

test.each([
  { gives: 'its own id', isOwn: true },
  { gives: 'that of the microphone', isOwn: false },
])('what the user has turned off stays off, if the server gives the camera $gives', async (row) => {
  const { ann, answer, obey, unmute, reconnect, lieBy } = await setUp();
  let sid = '';
  lieBy(({ case: kind, value }) => {
    if (row.isOwn || kind !== 'trackPublished' || !value.track) return;
    sid ||= value.track.sid;
    value.track.sid = sid;
  });
  await answer();
  expect(await devicesOf(ann)).toMatchObject({ on: 2, records: ['audio', 'video'] });
  const [shown] = await ann.evaluate(() => call.client.participantsSnapshot());
  expect(shown).toMatchObject({ audioEnabled: true, videoEnabled: true });
  await ann.evaluate(async () => {
    await call.client.unpublishLocal('audio');
    await call.client.unpublishLocal('video');
  });
  for (const say of [unmute, reconnect, unmute, obey]) {
    await say();
    await takeEffect();
    expect(await devicesOf(ann)).toMatchObject({ records: [] });
  }
});

test.each([
  { gives: 'its own name', name: ANN, isSeen: true },
  { gives: 'no name', name: '', isSeen: false },
  { gives: 'the name of somebody else in the call', name: BEN, isSeen: false },
])(
  'if the server gives a device $gives, whoever has the keys sees it: $isSeen, and nobody else',
  async ({ name, isSeen }) => {
    const { owner, answer, joinAs } = await setUp({ nameInRoom: name });
    const cat = await joinAs(`${BEN}#02`);
    await answer();
    await expectSeen(name, isSeen, { friend: cat, owner });
  },
);

test('whatever the server says about pictures, Ann sees those that are encrypted, and no others', async () => {
  const { ann, owner, joinAs, enterPlainly, lieBy, meetingId } = await setUp();
  // In older kinds of rooms, the server also chooses the ids of received tracks.
  await ann.evaluate(() =>
    Object.defineProperty(MediaStreamTrack.prototype, 'id', { get: () => 'one id for all' }),
  );
  lieBy(({ case: kind, value }) => {
    for (const { tracks } of kind === 'update' ? value.participants : []) {
      for (const track of tracks) {
        track.mimeType = 'unknown';
        track.encryption = track.type === TrackType.VIDEO ? Encryption_Type.GCM : 0;
      }
    }
  });
  const ben = await joinAs(BEN);
  await ben.evaluate((id) => call.speak(id), meetingId);
  const received = (name: string) => ann.evaluate((name) => call.received(name), name);
  await expect.poll(async () => (await received(BEN)).pictures, DECODING).toBeGreaterThan(0);

  await enterPlainly(CAT);
  await owner.evaluate(() => call.filmPlainly());
  await owner.evaluate(() => call.speakPlainly(true));
  await expect.poll(async () => (await received(CAT)).packets, DECODING).toBeGreaterThan(200);
  expect((await received(CAT)).pictures).toBe(0);
  const { pictures } = await received(BEN);
  await expect.poll(async () => (await received(BEN)).pictures, DECODING).toBeGreaterThan(pictures);
});
