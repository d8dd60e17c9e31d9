import { randomBytes } from 'node:crypto';
import { fileURLToPath } from 'node:url';
import { SignalRequest, SignalResponse } from '@livekit/protocol';
import { type Browser, chromium, type Page, type WebSocketRoute } from 'playwright';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import { type Listening, listenOnLoopback } from '../../localnet/loopback.ts';
import { createMediaRooms } from '../../localnet/media-rooms/server.ts';
import { createTickets } from '../../localnet/media-rooms/tickets.ts';
import { launchOptions } from '../../test/chromium.ts';
import type {} from './call-page.ts';
import { MEDIA_ARGS, servePage } from './serve-page.ts';

const [ANN, BEN, EVE] = ['a', 'b', 'e'].map((digit) => `did:zq:${digit.repeat(32)}`) as [
  string,
  string,
  string,
];
const NOT_WANTED = ['ERR_NOT_WANTED', 'ERR_NOT_WANTED', 'ERR_NOT_WANTED'];
/** Waits long enough for a lie to show an effect, as nothing reports that it has none. */
const takeEffect = () => new Promise((resolve) => setTimeout(resolve, 1500));

let browser: Browser;
let site: Listening;

beforeAll(async () => {
  site = await servePage(fileURLToPath(new URL('call-page.ts', import.meta.url)));
  const args = [...launchOptions.args, ...MEDIA_ARGS];
  browser = await chromium.launch({ ...launchOptions, args });
});

afterAll(async () => {
  await browser?.close();
  await site?.stop();
});

/** Ann is in a room whose server lies. Its owner is there too, without any key. */
async function setUp({ nameInRoom = ANN } = {}) {
  const tickets = createTickets(Date.now);
  const rooms = createMediaRooms({ tickets });
  const http = await listenOnLoopback((_, response) => response.end(), 0, rooms.upgrade);
  onTestFinished(http.stop);
  const url = `ws://127.0.0.1:${http.port}`;
  const meetingId = randomBytes(16).toString('base64url');
  const ticketOf = (identity: string) => {
    const rights = { canPublish: true, canSubscribe: true };
    return tickets.write({ ...rights, room: meetingId, identity }, Date.now() + 600_000);
  };
  const open = async () => {
    const page = await browser.newPage({ permissions: ['camera', 'microphone'] });
    onTestFinished(() => page.close());
    await page.goto(`http://localhost:${site.port}`);
    return page;
  };

  const [ann, owner] = await Promise.all([open(), open()]);
  const sockets: WebSocketRoute[] = [];
  await ann.routeWebSocket(/rtc/, (socket) => {
    const server = socket.connectToServer();
    // This server goes on sending what Ann doesn't want to receive.
    socket.onMessage((message) => {
      const request = SignalRequest.fromBinary(Buffer.from(message));
      if (request.message.case !== 'subscription') server.send(message);
    });
    sockets.push(socket);
  });
  await owner.evaluate(([url, ticket]) => call.tap(url, ticket), [url, ticketOf(EVE)] as const);
  const joining = { url, meetingId, people: [ANN, BEN], secret: [...randomBytes(32)] };
  await ann.evaluate((joining) => call.join(joining), {
    ...{ ...joining, ticket: ticketOf(nameInRoom), identity: ANN },
  });

  return {
    ann,
    owner,
    /** Opens another member of the call, who has the keys. */
    async joinAs(identity: string) {
      const page = await open();
      await page.evaluate((joining) => call.join(joining), {
        ...{ ...joining, ticket: ticketOf(identity), identity },
      });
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
  page.evaluate(() => ({ on: call.devicesOn(), sends: call.sends(), plays: call.plays() }));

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
  expect(await devicesOf(scene.ann)).toEqual({ on: 0, sends: [], plays: false });
});

test('what the user has turned off stays off, whatever the server says', async () => {
  const scene = await setUp();
  const { ann, answer, obey, unmute, reconnect } = scene;
  await answer();
  expect(await devicesOf(ann)).toMatchObject({ on: 2, sends: ['microphone', 'camera'] });
  await ann.evaluate(async () => {
    await call.client.unpublishLocal('audio');
    await call.client.unpublishLocal('video');
  });
  for (const say of [unmute, reconnect, unmute, obey]) {
    await say();
    await takeEffect();
    expect(await devicesOf(ann)).toMatchObject({ sends: [] });
  }
});

test.each([
  { gives: 'its own name', name: ANN, isSeen: true },
  { gives: 'no name', name: '', isSeen: false },
  { gives: 'the name of somebody else in the call', name: BEN, isSeen: false },
])('if the server gives a device $gives, who sees it: $isSeen', async ({ name, isSeen }) => {
  const { owner, answer, joinAs } = await setUp({ nameInRoom: name });
  const cat = await joinAs(`${BEN}#02`);
  await answer();
  const tapped = () => owner.evaluate(() => call.tapped());
  const picturesOfCat = async () =>
    (await cat.evaluate((name) => call.received(name), name)).pictures;
  if (isSeen) await expect.poll(picturesOfCat).toBeGreaterThan(0);
  await expect.poll(async () => (await tapped()).packets).toBeGreaterThan(400);
  // Of encrypted pictures, a decoder takes one in hundreds for a real one.
  expect((await tapped()).pictures).toBeLessThan(5);
  expect((await picturesOfCat()) > 0).toBe(isSeen);
});
