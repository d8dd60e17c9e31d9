import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { chromium, type Page } from 'playwright';
import { canonicalDid } from '@/lib/did';
import type { DeviceSession } from '@/services/e2ee/device-record';
import { findPort } from '../../localnet/loopback.ts';
import { settingsFor } from '../../localnet/settings.ts';
import { serveWebApp } from '../../localnet/web-app.ts';
import { buildWebApp } from '../../scripts/build-web-app.ts';
import { develop } from '../../scripts/run-app.ts';
import { launchOptions } from '../../test/chromium.ts';

const ENTRY = '/bench/browser/entry.web.ts.bundle';
/** The first page takes long, because the bundler compiles everything for it. */
const PATIENCE = { timeout: 300_000 };

const NO_SERVERS = settingsFor('http://127.0.0.1:9', '/ip4/127.0.0.1/tcp/9/ws/p2p/nobody');

/**
 * Opens the app in a browser, compiled as for a release. Within the page, `appStores()` returns the
 * app's stores.
 */
export async function openApp({ config } = { config: NO_SERVERS }) {
  // The ports start at different numbers, because two benchmarks could find the same free port
  // before the bundler uses it.
  const port = await findPort(8100 + (process.pid % 1000));
  const address = `http://localhost:${port}/`;
  const folder = await mkdtemp(join(tmpdir(), 'bench-phones-'));
  const phones: Page[] = [];
  let server: { stop(): Promise<void> } = await develop({ config }, port);

  return {
    address,

    /**
     * Opens the app with its own storage and a signed-in person. The default person has no valid
     * keys.
     */
    async openPhone(device: DeviceSession = nobody()): Promise<Page> {
      // Without a folder, the browser opens a private window, whose database writes six times more
      // slowly.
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
      // The app accepts no messages until it knows who is blocked, so this reply is faked.
      await page.route('**/v1/blocks/list', (route) => route.fulfill({ json: { entries: [] } }));
      await page.goto(address, PATIENCE);
      await page
        .locator('#root > *')
        .first()
        .waitFor({ state: 'attached', ...PATIENCE });
      await page.evaluate(async (device) => {
        const { chats, devices } = appStores();
        // The app signs out at the next start if the phone has no keys.
        await devices.saveDeviceSession(device);
        const { did } = device;
        chats.login('google', did);
        while (!(await chats.waitForLocalAccountData(did)) || !chats.allowsIncomingMsg(did))
          await new Promise(requestAnimationFrame);
      }, device);
      return page;
    },

    /**
     * From now on, pages load a release build of the app: the one in the folder `build`, or a new
     * one of the current code. The pages keep their stored data, but have no `appStores()` any
     * more.
     */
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

/** A person with made-up keys, which is enough as long as no server checks them. */
function nobody(): DeviceSession {
  const did = canonicalDid('a'.repeat(32));
  const [pub, sk, sig] = ['9'.repeat(64), '9'.repeat(64), '9'.repeat(128)];
  return {
    ...{ did, deviceId: 'd'.repeat(32), signerPub: pub, signerSk: sk, ikPub: pub, ikSk: sk },
    ...{ grant: { did, signerPub: pub, sigAcctIK: sig } },
    ...{ spkPub: pub, spkSk: sk, spkSig: sig, opks: [] },
  };
}
