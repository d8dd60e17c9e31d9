import { type ChildProcess, spawn } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { fileURLToPath } from 'node:url';
import { type Browser, chromium } from 'playwright';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import { type Listening, listenOnLoopback } from '../../localnet/loopback.ts';
import { createMediaRooms } from '../../localnet/media-rooms/server.ts';
import { createTickets } from '../../localnet/media-rooms/tickets.ts';
import { launchOptions } from '../../test/chromium.ts';
import { findProgram } from '../../test/find-program.ts';
import { WAIT_MS } from '../../test/patience.ts';
import type {} from './call-page.ts';
import { MEDIA_ARGS, servePage } from './serve-page.ts';

const FIREFOX =
  process.env.FIREFOX ||
  findProgram('firefox-esr', 'firefox', '/Applications/Firefox.app/Contents/MacOS/firefox');
const SETTINGS = {
  // Microphone and camera are made up, and nobody has to allow them.
  'media.navigator.streams.fake': true,
  'media.navigator.permission.disabled': true,
  'media.autoplay.default': 0,
  // Keeps Firefox from looking for updates, a network and more.
  'app.normandy.enabled': false,
  'app.update.enabled': false,
  'browser.aboutwelcome.enabled': false,
  'browser.safebrowsing.malware.enabled': false,
  'browser.safebrowsing.phishing.enabled': false,
  'browser.shell.checkDefaultBrowser': false,
  'datareporting.policy.dataSubmissionEnabled': false,
  'extensions.systemAddon.update.enabled': false,
  'media.gmp-manager.updateEnabled': false,
  'network.captive-portal-service.enabled': false,
  'network.connectivity-service.enabled': false,
  'services.settings.server': 'data:,',
  'toolkit.telemetry.enabled': false,
};
const [ANN, BEN, EVE] = ['a', 'b', 'e'].map((digit) => `did:zq:${digit.repeat(32)}`) as [
  string,
  string,
  string,
];

let browser: Browser;
let site: Listening;
let firefoxSite: Listening;

beforeAll(async () => {
  if (!FIREFOX) {
    throw new Error(
      'This test needs Firefox: "apt-get install firefox-esr" brings it, or name yours in the variable FIREFOX.',
    );
  }
  const fileOf = (name: string) => fileURLToPath(new URL(name, import.meta.url));
  site = await servePage(fileOf('call-page.ts'));
  firefoxSite = await servePage(fileOf('firefox-page.ts'));
  const args = [...launchOptions.args, ...MEDIA_ARGS];
  browser = await chromium.launch({ ...launchOptions, args });
});

afterAll(async () => {
  await browser?.close();
  await site?.stop();
  await firefoxSite?.stop();
});

async function openFirefox(address: string): Promise<void> {
  const profile = await mkdtemp(join(tmpdir(), 'firefox-'));
  const lines = Object.entries(SETTINGS).map(
    ([name, value]) => `user_pref("${name}", ${JSON.stringify(value)});`,
  );
  await writeFile(join(profile, 'user.js'), lines.join('\n'));
  const args = ['--headless', '--no-remote', '--profile', profile, address];
  const firefox = spawn(FIREFOX ?? '', args, {
    stdio: 'ignore',
    // Firefox refuses to run as root in a home that belongs to somebody else.
    env: { ...process.env, HOME: profile },
  });
  onTestFinished(async () => {
    await stop(firefox);
    await rm(profile, { recursive: true, force: true, maxRetries: 5 });
  });
}

async function stop(firefox: ChildProcess): Promise<void> {
  if (firefox.exitCode !== null) return;
  firefox.kill();
  await once(firefox, 'exit');
}

test.each([
  { gives: 'its own name', name: ANN, isSeen: true },
  { gives: 'no name', name: '', isSeen: false },
])(
  'if the server gives Firefox $gives, whoever has the key sees it: $isSeen, and nobody else',
  async ({ name, isSeen }) => {
    const reports: string[] = [];
    const tickets = createTickets(Date.now);
    const rooms = createMediaRooms({ tickets });
    const http = await listenOnLoopback(
      async (request, response) => {
        reports.push(await text(request));
        response.end();
      },
      0,
      rooms.upgrade,
    );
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

    const joining = { url, meetingId, people: [ANN, BEN], secret: [...randomBytes(32)] };
    const [owner, ben] = await Promise.all([open(), open()]);
    await owner.evaluate(([url, ticket]) => call.tap(url, ticket), [url, ticketOf(EVE)] as const);
    await ben.evaluate((joining) => call.join(joining), {
      ...{ ...joining, ticket: ticketOf(BEN), identity: BEN },
    });
    const order = {
      ...{ ...joining, ticket: ticketOf(name), identity: ANN },
      reports: `http://127.0.0.1:${http.port}`,
    };
    await openFirefox(
      `http://localhost:${firefoxSite.port}/#${encodeURIComponent(JSON.stringify(order))}`,
    );

    await expect.poll(() => reports, { timeout: 2 * WAIT_MS }).toEqual(['speaks']);
    const tapped = () => owner.evaluate(() => call.tapped());
    const picturesOfBen = async () =>
      (await ben.evaluate((name) => call.received(name), name)).pictures;
    if (isSeen) await expect.poll(picturesOfBen, { timeout: WAIT_MS }).toBeGreaterThan(0);
    await expect
      .poll(async () => (await tapped()).packets, { timeout: WAIT_MS })
      .toBeGreaterThan(400);
    // Of encrypted pictures, a decoder takes one in hundreds for a real one.
    expect((await tapped()).pictures).toBeLessThan(5);
    expect((await picturesOfBen()) > 0).toBe(isSeen);
  },
);
