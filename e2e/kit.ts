import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { chromium } from 'playwright';
import { test as base, inject } from 'vitest';
import type { BuildSettings } from '@/core/build-settings';
import { type LocalNetwork, startLocalNetwork } from '../localnet/network.ts';
import { serveWebApp } from '../localnet/web-app.ts';
import { launchOptions } from '../test/chromium.ts';
import { keepOwnPace } from '../test/own-pace.ts';
import { WAIT_MS } from '../test/patience.ts';
import { createPhone, keepLog, type Phone } from './browser-phone.ts';
import { type HeadlessPhone, startPhone } from './headless/start-phone.ts';
import { MEDIA_ARGS } from './media-rooms/serve-page.ts';

const BUILD = '.localnet/app';
const FAILURES = 'e2e/failures';
const PHONE = { width: 402, height: 874 };

export interface Kit {
  /** The local network. Each test file has its own, without any earlier data. */
  network: LocalNetwork;
  appAddress: string;
  /** The folder for screenshots and logs of phones whose test has failed. */
  failures: string;
  /** Opens the app in a browser without any data. */
  openPhone: (name: string, path?: string) => Promise<Phone>;
  /** Starts a phone without a screen, for tests with many phones or with faults. */
  startPhone: (name: string, config?: Partial<BuildSettings>) => Promise<HeadlessPhone>;
}

/**
 * The test function with local network and phones. If a test fails, e2e/failures contains a
 * screenshot and the log of each phone.
 */
export const test = base.extend<Kit>({
  network: [
    // biome-ignore lint/correctness/noEmptyPattern: Vitest reads the names from the pattern.
    async ({}, use) => {
      const network = await startLocalNetwork();
      await use(network);
      await network.stop();
    },
    { scope: 'file' },
  ],

  appAddress: [
    async ({ network }, use) => {
      const app = await serveWebApp({ folder: BUILD, config: network.config });
      await use(`http://localhost:${app.port}`);
      await app.stop();
    },
    { scope: 'file' },
  ],

  failures: async ({ task }, use) => {
    const folder = join(FAILURES, task.name.replace(/[^\p{L}\p{N}]+/gu, '-'));
    await rm(folder, { recursive: true, force: true });
    await use(folder);
  },

  openPhone: async ({ appAddress, failures, task }, use) => {
    const args = [...launchOptions.args, ...MEDIA_ARGS];
    const browser = await chromium.launch({
      ...launchOptions,
      args,
      ignoreDefaultArgs: ['--hide-scrollbars'],
    });
    const phones: Phone[] = [];
    await use(async (name, path = '/') => {
      const context = await browser.newContext({
        baseURL: appAddress,
        locale: 'zh-CN',
        viewport: PHONE,
      });
      context.setDefaultTimeout(WAIT_MS);
      await context.addInitScript(keepOwnPace);
      const phone = createPhone(name, await context.newPage());
      phones.push(phone);
      await phone.page.goto(path);
      return phone;
    });
    if (task.result?.state === 'fail') {
      // Saves the picture and the log of each phone. This fails for pages that were closed, which
      // must not keep the others from being saved.
      await Promise.allSettled(phones.map((phone) => phone.keep(failures)));
    }
    await browser.close();
  },

  startPhone: async ({ network, failures, task }, use) => {
    const phones: [name: string, phone: HeadlessPhone][] = [];
    await use(async (name, config) => {
      const program = inject('phoneProgram');
      const phone = await startPhone({ program, config: { ...network.config, ...config } });
      phones.push([name, phone]);
      return phone;
    });
    for (const [name, phone] of phones) {
      if (task.result?.state === 'fail') await keepLog(failures, name, phone.log());
      await phone.remove();
    }
  },
});
