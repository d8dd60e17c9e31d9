import { randomBytes } from 'node:crypto';
import { fileURLToPath } from 'node:url';
import { type Browser, chromium, type Page } from 'playwright';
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

test('two see and hear each other, a third without the key gets nothing, and the end turns all off', async () => {
  const tickets = createTickets(Date.now);
  const rooms = createMediaRooms({ tickets });
  const http = await listenOnLoopback((_, response) => response.end(), 0, rooms.upgrade);
  onTestFinished(http.stop);
  const meetingId = randomBytes(16).toString('base64url');
  const secret = [...randomBytes(32)];

  async function join(identity: string, key?: number[]): Promise<Page> {
    const page = await browser.newPage({ permissions: ['camera', 'microphone'] });
    onTestFinished(() => page.close());
    // The network fails while the script of the encryption worker is fetched. The call has to fetch
    // it again, or it would connect without any sound.
    await page.route('**/sfu-media.worker', (request) => request.abort(), { times: 1 });
    await page.goto(`http://localhost:${site.port}`);
    await enter(page, identity, key);
    return page;
  }
  async function enter(page: Page, identity: string, key?: number[]): Promise<void> {
    const rights = { canPublish: true, canSubscribe: true };
    const ticket = tickets.write({ ...rights, room: meetingId, identity }, Date.now() + 600_000);
    const people = [ANN, BEN];
    const url = `ws://127.0.0.1:${http.port}`;
    const joining = { url, ticket, identity, meetingId, people, secret: key };
    await page.evaluate((joining) => call.join(joining), joining);
  }
  const talk = (page: Page, peer: string) =>
    page.evaluate(([id, peer]) => call.talk(id, peer), [meetingId, peer] as const);
  const receivedBy = (page: Page, peer: string) =>
    page.evaluate((peer) => call.received(peer), peer);

  const [ann, ben, eve] = await Promise.all([join(ANN, secret), join(BEN, secret), join(EVE)]);
  await Promise.all([talk(ann, BEN), talk(ben, ANN)]);
  for (const [page, peer] of [
    [ann, BEN],
    [ben, ANN],
  ] as const) {
    const { pictures, sound } = await receivedBy(page, peer);
    await expect
      .poll(async () => {
        const now = await receivedBy(page, peer);
        return { sees: now.pictures > pictures + 20, hears: now.sound > sound + 0.01 };
      })
      .toEqual({ sees: true, hears: true });
  }

  await expect.poll(async () => (await receivedBy(eve, ANN)).packets).toBeGreaterThan(100);
  expect(await receivedBy(eve, ANN)).toMatchObject({ pictures: 0, sound: 0 });

  await ann.evaluate(() => call.hidePictures());
  let last = -1;
  await expect
    .poll(
      async () => {
        const before = last;
        last = (await receivedBy(ann, BEN)).pictures;
        return last - before;
      },
      { interval: 1000 },
    )
    .toBe(0);
  await ann.evaluate((peer) => call.recover(peer), BEN);

  expect(await ann.evaluate(() => call.devicesOn())).toBe(2);
  await ann.evaluate(() => call.client.disconnect());
  expect(await ann.evaluate(() => call.devicesOn())).toBe(0);

  // Ben hangs up while the camera is still starting.
  await ben.evaluate(async () => {
    await call.client.unpublishLocal('video');
    const starts = call.client.publishLocal('video').catch(() => {});
    await call.client.disconnect();
    await starts;
  });
  expect(await ben.evaluate(() => call.devicesOn())).toBe(0);

  // Ben hangs up while he is entering the room. His console must then contain only the app's own
  // lines, which begin with "[".
  const texts: string[] = [];
  ben.on('console', (message) => texts.push(message.text()));
  await ben.evaluate(() => {
    call.client.onConnectionState((state) => {
      if (state === 'connecting') void call.client.disconnect();
    });
  });
  await expect(enter(ben, BEN)).rejects.toThrow('disconnect');
  expect(texts.filter((text) => !text.startsWith('['))).toEqual([]);
  await expect.poll(() => rooms.identitiesIn(meetingId)).toEqual([EVE]);
});
