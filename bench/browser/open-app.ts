import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { chromium, type Page } from 'playwright';
import type { DeviceSession } from '@/services/e2ee/device-record';
import { findPort } from '../../localnet/loopback.ts';
import { settingsFor } from '../../localnet/settings.ts';
import { serveWebApp } from '../../localnet/web-app.ts';
import { buildWebApp } from '../../scripts/build-web-app.ts';
import { develop } from '../../scripts/run-app.ts';
import { launchOptions } from '../../test/chromium.ts';

const ENTRY = '/bench/browser/entry.web.ts.bundle';
/** The bundler compiles everything first. */
const PATIENCE = { timeout: 300_000 };

const NO_SERVERS = settingsFor('http://127.0.0.1:9', '/ip4/127.0.0.1/tcp/9/ws/p2p/nobody');

/** The app in a browser, compiled as for people, with its stores in `appStores`. */
export async function openApp({ config } = { config: NO_SERVERS }) {
  // Another bench may look for one at the same moment, and the bundler takes it only later.
  const port = await findPort(8100 + (process.pid % 1000));
  const address = `http://localhost:${port}/`;
  const folder = await mkdtemp(join(tmpdir(), 'bench-phones-'));
  const phones: Page[] = [];
  let server: { stop(): Promise<void> } = await develop({ config }, port);

  return {
    address,

    /** With a storage of its own, and somebody signed in. By default no server knows them. */
    async openPhone(device: DeviceSession = nobody()): Promise<Page> {
      // Without a folder this is a private window, whose database takes six times as long to write.
      const profile = join(folder, String(phones.length));
      const context = await chromium.launchPersistentContext(profile, {
        ...launchOptions,
        locale: 'zh-CN',
        viewport: { width: 402, height: 874 },
      });
      const page = context.pages()[0] ?? (await context.newPage());
      phones.push(page);
      await page.route(address, async (route) => {
        const html = await (await fetch(address)).text();
        const body = html
          .replace('/src/entry.web.ts.bundle', ENTRY)
          .replace('dev=true', 'dev=false');
        await route.fulfill({ contentType: 'text/html', body });
      });
      // Until the app knows who is blocked, it takes messages from nobody.
      await page.route('**/v1/blocks/list', (route) => route.fulfill({ json: { entries: [] } }));
      await page.goto(address, PATIENCE);
      await page
        .locator('#root > *')
        .first()
        .waitFor({ state: 'attached', ...PATIENCE });
      await page.evaluate(async (device) => {
        const { chats, devices } = appStores();
        // Whoever has no keys on the phone isn't signed in at its next start.
        await devices.saveDeviceSession(device);
        const { did } = device;
        chats.login('google', did);
        while (!(await chats.waitForLocalAccountData(did)) || !chats.allowsIncomingMsg(did))
          await new Promise(requestAnimationFrame);
      }, device);
      return page;
    },

    /** From now on phones get the app that people get, or another build. What they keep stays. */
    async publish(build?: string): Promise<void> {
      await server.stop();
      server = await serveWebApp({ folder: build ?? (await buildWebApp()), config, port });
      for (const phone of phones) await phone.unrouteAll();
    },

    async close(): Promise<void> {
      for (const phone of phones) await phone.context().close();
      await server.stop();
      await rm(folder, { recursive: true });
    },
  };
}

/** Nothing is done with these keys. */
function nobody(): DeviceSession {
  const did = `did:zq:${'a'.repeat(32)}` as const;
  const [pub, sk, sig] = ['9'.repeat(64), '9'.repeat(64), '9'.repeat(128)];
  return {
    ...{ did, deviceId: 'd'.repeat(32), signerPub: pub, signerSk: sk, ikPub: pub, ikSk: sk },
    ...{ grant: { did, signerPub: pub, sigAcctIK: sig } },
    ...{ spkPub: pub, spkSk: sk, spkSig: sig, opks: [] },
  };
}
