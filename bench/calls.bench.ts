/**
 * Measures how long people wait in calls, compared with clients that only join a room and speak.
 */

import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { chromium, type Page } from 'playwright';
import { createPhone } from '../e2e/browser-phone.ts';
import { MEDIA_ARGS, servePage } from '../e2e/media-rooms/serve-page.ts';
import type {} from '../e2e/media-rooms/test-page.ts';
import { watchMedia } from '../e2e/media-watch.ts';
import { listenOnLoopback } from '../localnet/loopback.ts';
import { createMediaRooms } from '../localnet/media-rooms/server.ts';
import { createTickets } from '../localnet/media-rooms/tickets.ts';
import { startLocalNetwork } from '../localnet/network.ts';
import { serveWebApp } from '../localnet/web-app.ts';
import { buildWebApp } from '../scripts/build-web-app.ts';
import { launchOptions } from '../test/chromium.ts';
import { report, sized, timed } from './measure.ts';
import { pause } from './phones.ts';

const ROUNDS = sized(10, 1);
/**
 * After two quick calls to the same person, the app makes the user wait this long before each
 * further one.
 */
const BETWEEN_CALLS_MS = 3000;

const folder = await mkdtemp(join(tmpdir(), 'bench-calls-'));
const sound = join(folder, 'tone.wav');
await writeFile(sound, tone());

const network = await startLocalNetwork();
const app = await serveWebApp({ folder: await buildWebApp(), config: network.config });
const tickets = createTickets(Date.now);
const rooms = await listenOnLoopback(
  (_, response) => response.end(),
  0,
  createMediaRooms({ tickets }).upgrade,
);
const site = await servePage(
  fileURLToPath(new URL('../e2e/media-rooms/test-page.ts', import.meta.url)),
);

const [ann, ben] = await Promise.all([openApp('ann'), openApp('ben')]);
const [one, other] = await Promise.all([openBare('one'), openBare('other')]);
await startChat();

const times = {
  ring: [] as number[],
  joinAndText: [] as number[],
  accept: [] as number[],
  joinAndSpeak: [] as number[],
};
for (let round = sized(-1, 0); round < ROUNDS; round++) {
  const joinAndText = (await timed(() => one.join(`${round}`))) + (await timed(sendText));
  await one.leave();

  const ring = await timed(async () => {
    // The name must be exact, because the records of earlier calls contain it too.
    await ann.phone.page.getByRole('button', { name: '语音通话', exact: true }).click();
    await see(ben.phone.page, '接听');
  });
  await pause(1000);
  const accept = await timed(() =>
    Promise.all([ben.phone.press('接听'), ann.hears(), ben.hears()]),
  );
  await ann.phone.press('挂断');
  await ann.phone.page.getByRole('textbox', { name: '输入消息' }).waitFor();

  const joinAndSpeak = await timed(() =>
    Promise.all([one, other].map((bare) => Promise.all([bare.speak(`${round}`), bare.hears()]))),
  );
  await Promise.all([one.leave(), other.leave()]);
  await pause(BETWEEN_CALLS_MS);
  // The first round isn't measured, because it also loads code that later rounds find in memory.
  if (round < 0) continue;
  times.ring.push(ring);
  times.joinAndText.push(joinAndText);
  times.accept.push(accept);
  times.joinAndSpeak.push(joinAndSpeak);
}

report('from "call" to the ringing, against joining a room and a text', {
  workTimes: times.ring,
  yardstickTimes: times.joinAndText,
  atMost: 1.5,
});
report('from "accept" to sound on both sides, against two who join a room and speak', {
  workTimes: times.accept,
  yardstickTimes: times.joinAndSpeak,
  atMost: 1.5,
});

await Promise.all([ann, ben, one, other].map(({ close }) => close()));
await Promise.all([app, site, rooms, network].map((server) => server.stop()));
await rm(folder, { recursive: true });

async function openPage(name: string, port: number) {
  const context = await chromium.launchPersistentContext(join(folder, name), {
    ...launchOptions,
    args: [...launchOptions.args, ...MEDIA_ARGS, `--use-file-for-fake-audio-capture=${sound}`],
    locale: 'zh-CN',
    permissions: ['camera', 'microphone'],
    viewport: { width: 402, height: 874 },
  });
  const page = context.pages()[0] ?? (await context.newPage());
  await page.goto(`http://localhost:${port}`);
  return { page, close: () => context.close() };
}

/** Returns a function that waits for new sound to be decoded. */
async function listener(page: Page) {
  const { received } = await watchMedia(page);
  return async () => {
    const before = await received();
    while ((await received()).sound <= before.sound);
  };
}

async function openApp(name: string) {
  const { page, close } = await openPage(name, app.port);
  const phone = createPhone(name, page);
  const did = await phone.signUp();
  return { phone, did, close, hears: await listener(page) };
}

async function openBare(identity: string) {
  const { page, close } = await openPage(identity, site.port);
  const hears = await listener(page);
  const rights = { canPublish: true, canSubscribe: true };

  async function join(room: string): Promise<void> {
    const ticket = tickets.write({ ...rights, room, identity }, Date.now() + 600_000);
    await page.evaluate(
      async ([url, ticket, name]) => {
        await device.prepare(name);
        await device.setKeys(['one', 'other'], 'secret', 0);
        await device.room().connect(url, ticket);
      },
      [`ws://127.0.0.1:${rooms.port}`, ticket, identity] as const,
    );
  }
  return {
    close,
    hears,
    join,
    async speak(room: string): Promise<void> {
      await join(room);
      await page.evaluate(() => device.speak());
    },
    leave: () => page.evaluate(() => device.leave()),
  };
}

async function startChat(): Promise<void> {
  await ann.phone.press('新建聊天');
  await ann.phone.press('新建联系人');
  await ann.phone.write('搜索 DID / 用户名', ben.did);
  await ann.phone.press(ben.did.slice(-3));
  await ann.phone.press('完成');
  await ann.phone.press('发消息');
  await ann.phone.write('输入消息', 'Hello');
  await ann.phone.press('发送');
  await ben.phone.press('Hello');
}

async function sendText(): Promise<void> {
  const text = `Now ${performance.now()}`;
  await ann.phone.write('输入消息', text);
  await ann.phone.press('发送');
  await see(ben.phone.page, text);
}

/** Waits until the text appears. Playwright's own waiting checks too rarely to measure it. */
async function see(page: Page, text: string): Promise<void> {
  await page.waitForFunction(
    (text) =>
      document.querySelector(`[aria-label="${text}"]`) ?? document.body.textContent.includes(text),
    text,
  );
}

/** One second of a tone, which the browser repeats. Its own fake microphone only beeps rarely. */
function tone(): Buffer {
  const rate = 48_000;
  const samples = Int16Array.from({ length: rate }, (_, index) =>
    Math.round(10_000 * Math.sin((2 * Math.PI * 440 * index) / rate)),
  );
  const head = Buffer.alloc(44);
  head.write('RIFF', 0);
  head.writeUInt32LE(36 + samples.byteLength, 4);
  head.write('WAVEfmt ', 8);
  head.writeUInt32LE(16, 16);
  head.writeUInt16LE(1, 20);
  head.writeUInt16LE(1, 22);
  head.writeUInt32LE(rate, 24);
  head.writeUInt32LE(rate * 2, 28);
  head.writeUInt16LE(2, 32);
  head.writeUInt16LE(16, 34);
  head.write('data', 36);
  head.writeUInt32LE(samples.byteLength, 40);
  return Buffer.concat([head, Buffer.from(samples.buffer)]);
}
