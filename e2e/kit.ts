import { mkdir, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { chromium, type Page } from 'playwright';
import { test as base, inject } from 'vitest';
import type { BuildSettings } from '@/core/build-settings';
import type { Did } from '@/lib/did';
import { type LocalNetwork, startLocalNetwork } from '../localnet/network.ts';
import { serveWebApp } from '../localnet/web-app.ts';
import { launchOptions } from '../test/chromium.ts';
import { type HeadlessPhone, startPhone } from './headless/start-phone.ts';
import { MEDIA_ARGS } from './media-rooms/serve-page.ts';

const BUILD = 'dist';
const FAILURES = 'e2e/failures';
const PHONE = { width: 402, height: 874 };

interface Kit {
  /** Fresh for each file, as is everything that it keeps. */
  network: LocalNetwork;
  appAddress: string;
  /** Where the phones of a test that fails leave what they can tell. */
  failures: string;
  /** Opens the app on a phone with nothing on it. */
  openPhone: (name: string, path?: string) => Promise<Phone>;
  /** The same without a screen: for what many phones do, and for faults. */
  startPhone: (name: string, config?: Partial<BuildSettings>) => Promise<HeadlessPhone>;
}

/** When a test fails, a picture and the log of each phone lie in e2e/failures. */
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
    const browser = await chromium.launch({ ...launchOptions, args });
    const phones: Phone[] = [];
    await use(async (name, path = '/') => {
      const context = await browser.newContext({
        baseURL: appAddress,
        locale: 'zh-CN',
        viewport: PHONE,
      });
      const phone = createPhone(name, await context.newPage());
      phones.push(phone);
      await phone.page.goto(path);
      return phone;
    });
    if (task.result?.state === 'fail') {
      await Promise.all(phones.map((phone) => phone.keep(failures)));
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

async function keepLog(folder: string, name: string, text: string): Promise<void> {
  await mkdir(folder, { recursive: true });
  await writeFile(join(folder, `${name}.log`), text);
}

export type Phone = ReturnType<typeof createPhone>;

/** Does what a person does: reads what stands on the screen, presses and writes. */
function createPhone(name: string, page: Page) {
  const log: string[] = [];
  page.on('console', (message) => log.push(`${message.type()} ${message.text()}`));
  page.on('pageerror', (error) => log.push(`uncaught ${error.stack ?? error}`));
  page.on('requestfailed', (request) => {
    log.push(`request failed: ${request.url()} ${request.failure()?.errorText}`);
  });

  // Screens further down the stack stay in the page, unseen.
  const seen = { visible: true } as const;

  return {
    name,
    /** For whatever the operations below can't do. */
    page,

    press: (button: string) => page.getByRole('button', { name: button }).filter(seen).click(),

    /** Presses what opens a sign-in page, and types an address there. */
    async signIn(button: string, address: string): Promise<void> {
      const [signInPage] = await Promise.all([page.waitForEvent('popup'), this.press(button)]);
      await signInPage.getByLabel('Email address').fill(address);
      await signInPage.getByRole('button').click();
    },

    /** Gives the new identity. */
    async signUp(): Promise<Did> {
      await this.press('创建身份');
      await this.signIn('使用 Google 账号创建', `${name}@example.com`);
      const did = await page.getByText(/^[0-9a-f]{32}$/).textContent();
      await this.press('开始聊天');
      await this.see('还没有聊天');
      return `did:zq:${did}`;
    },

    write: (field: string, text: string) =>
      page.getByRole('textbox', { name: field }).filter(seen).fill(text),

    /** Opens the menu of a message, and takes one of its lines. */
    async choose(message: string, action: string): Promise<void> {
      const shown = page.getByLabel(message, { exact: true }).filter(seen);
      await shown.last().click({ button: 'right' });
      await this.press(action);
    },

    /** Waits until a message has this mark: "已送达", for example. */
    seeMark: (mark: string) => page.getByRole('img', { name: mark }).filter(seen).last().waitFor(),

    /** Waits until the text stands on the screen. */
    see: (text: string | RegExp) => page.getByText(text).filter(seen).first().waitFor(),

    /** Keeps a picture and the log. */
    async keep(folder: string): Promise<void> {
      await keepLog(folder, name, `${log.join('\n')}\n`);
      await page.screenshot({ path: join(folder, `${name}.png`) });
    },
  };
}
