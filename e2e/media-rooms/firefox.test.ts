import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { fileURLToPath } from 'node:url';
import type { Page } from 'playwright';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import { type Listening, listenOnLoopback } from '../../localnet/loopback.ts';
import { findProgram } from '../../test/find-program.ts';
import { WAIT_MS } from '../../test/patience.ts';
import { browserPages, DECODING } from './browser-pages.ts';
import type {} from './call-page.ts';
import { ANN, BEN, CAT, EVE, expectSeen, openCallRoom } from './call-room.ts';
import { servePage } from './serve-page.ts';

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

const openPage = browserPages('call-page.ts');
let firefoxSite: Listening;

beforeAll(async () => {
  if (!FIREFOX) {
    throw new Error(
      'This test needs Firefox: "apt-get install firefox-esr" brings it, or name yours in the variable FIREFOX.',
    );
  }
  firefoxSite = await servePage(fileURLToPath(new URL('firefox-page.ts', import.meta.url)));
});

afterAll(() => firefoxSite?.stop());

/** Joins a call in Firefox and speaks. Returns what the page reports, which grows. */
async function joinInFirefox(joining: object): Promise<string[]> {
  const reports: string[] = [];
  const http = await listenOnLoopback(async (request, response) => {
    reports.push(await text(request));
    response.end();
  });
  onTestFinished(http.stop);
  const order = JSON.stringify({ ...joining, reports: `http://127.0.0.1:${http.port}` });
  await openFirefox(`http://localhost:${firefoxSite.port}/#${encodeURIComponent(order)}`);
  await expect.poll(() => reports, { timeout: 2 * WAIT_MS }).toEqual(['speaks']);
  return reports;
}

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
    const { joiningAs } = await openCallRoom();
    const [owner, ben] = await Promise.all([openPage(), openPage()]);
    await owner.evaluate((joining) => call.tap(joining), joiningAs(EVE));
    await ben.evaluate((joining) => call.join(joining), joiningAs(BEN));
    await joinInFirefox(joiningAs(ANN, name));
    await expectSeen(name, isSeen, { friend: ben, owner });
  },
);

test('Firefox hears a newcomer although somebody who was there before is muted', async () => {
  const { meetingId, joiningAs } = await openCallRoom();
  const speak = async (page: Page, identity: string) => {
    await page.evaluate((joining) => call.join(joining), joiningAs(identity));
    await page.evaluate((meetingId) => call.speak(meetingId), meetingId);
  };
  const [ben, cat] = await Promise.all([openPage(), openPage()]);
  await speak(ben, BEN);
  await ben.evaluate(() => call.client.unpublishLocal('audio'));

  const reports = await joinInFirefox(joiningAs(ANN));
  await speak(cat, CAT);
  await expect.poll(() => reports, DECODING).toContain(`hears ${CAT}`);
});
