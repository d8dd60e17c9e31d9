import { fileURLToPath } from 'node:url';
import { type Browser, chromium, type Page } from 'playwright';
import { afterAll, beforeAll, onTestFinished } from 'vitest';
import type { Listening } from '../../localnet/loopback.ts';
import { launchOptions } from '../../test/chromium.ts';
import { WAIT_MS } from '../../test/patience.ts';
import { MEDIA_ARGS, servePage } from './serve-page.ts';

/**
 * How long to wait for pictures. Up to sixteen videos are decoded at once, without a graphics card.
 */
export const DECODING = { timeout: WAIT_MS };

/**
 * Starts a browser for the tests of a file. Returns the function that opens a page with the given
 * script, which lies in this folder. The page closes with its test.
 */
export function browserPages(script: string) {
  let browser: Browser;
  let site: Listening;

  beforeAll(async () => {
    site = await servePage(fileURLToPath(new URL(script, import.meta.url)));
    const args = [...launchOptions.args, ...MEDIA_ARGS];
    browser = await chromium.launch({ ...launchOptions, args });
  });

  afterAll(async () => {
    await browser?.close();
    await site?.stop();
  });

  return async (beforeLoading?: (page: Page) => Promise<unknown>): Promise<Page> => {
    // Members who only listen get the permissions too, so that tests send nothing into the local
    // network. Without them, the browser would announce a name there that stands for its address.
    const page = await browser.newPage({ permissions: ['camera', 'microphone'] });
    onTestFinished(() => page.close());
    await beforeLoading?.(page);
    await page.goto(`http://localhost:${site.port}`);
    return page;
  };
}
