import { chromium, type Page } from 'playwright';
import { findPort } from '../../localnet/loopback.ts';
import { settingsFor } from '../../localnet/settings.ts';
import { develop } from '../../scripts/run-app.ts';
import { launchOptions } from '../../test/chromium.ts';

const ENTRY = '/bench/browser/entry.web.ts.bundle';
/** The bundler compiles everything first. */
const PATIENCE = { timeout: 300_000 };

/** The app in a browser, compiled as for people, with its stores in `appStores`. It has no servers. */
export async function openApp() {
  const port = await findPort(8090);
  const config = settingsFor('http://127.0.0.1:9', '/ip4/127.0.0.1/tcp/9/ws/p2p/nobody');
  const bundler = await develop({ config }, port);
  const browser = await chromium.launch(launchOptions);
  const address = `http://localhost:${port}/`;

  return {
    /** With a storage of its own, and somebody signed in. */
    async openPhone(): Promise<Page> {
      const page = await browser.newPage({ viewport: { width: 402, height: 874 } });
      await page.route(address, async (route) => {
        const html = await (await fetch(address)).text();
        const body = html
          .replace('/src/entry.web.ts.bundle', ENTRY)
          .replace('dev=true', 'dev=false');
        await route.fulfill({ contentType: 'text/html', body });
      });
      await page.goto(address, PATIENCE);
      await page
        .locator('#root > *')
        .first()
        .waitFor({ state: 'attached', ...PATIENCE });
      await page.evaluate(async () => {
        const { chats } = appStores();
        const did = `did:zq:${'a'.repeat(32)}`;
        chats.login('google', did);
        while (!(await chats.waitForLocalAccountData(did)))
          await new Promise(requestAnimationFrame);
      });
      return page;
    },

    async close(): Promise<void> {
      await browser.close();
      await bundler.stop();
    },
  };
}
