import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Page } from 'playwright';
import { canonicalDid, type Did } from '@/lib/did';

export async function keepLog(folder: string, name: string, text: string): Promise<void> {
  await mkdir(folder, { recursive: true });
  await writeFile(join(folder, `${name}.log`), text);
}

export type Phone = ReturnType<typeof createPhone>;

/** Uses the app like a person: reads the screen, presses and types. */
export function createPhone(name: string, page: Page) {
  const log: string[] = [];
  page.on('console', (message) => log.push(`${message.type()} ${message.text()}`));
  page.on('pageerror', (error) => log.push(`uncaught ${error.stack ?? error}`));
  page.on('requestfailed', (request) => {
    log.push(`request failed: ${request.url()} ${request.failure()?.errorText}`);
  });

  /**
   * Waits until the app allows leaving the page. While it saves, the browser asks people to stay.
   */
  const mayLeave = () =>
    page.waitForFunction(() => dispatchEvent(new Event('beforeunload', { cancelable: true })));

  // Screens further down the stack stay in the page, but are invisible.
  const seen = { visible: true } as const;

  return {
    name,
    /** The browser page, for everything that the operations below can't do. */
    page,

    async open(path: string): Promise<void> {
      await mayLeave();
      await page.goto(path);
    },

    async reload(): Promise<void> {
      await mayLeave();
      await page.reload();
    },

    press: (button: string) => page.getByRole('button', { name: button }).filter(seen).click(),

    /** Signs in with an email address, on the page that the button opens. */
    async signIn(button: string, address: string): Promise<void> {
      const [signInPage] = await Promise.all([page.waitForEvent('popup'), this.press(button)]);
      await signInPage.getByLabel('Email address').fill(address);
      await signInPage.getByRole('button').click();
    },

    /** Creates an identity and returns it. */
    async signUp(): Promise<Did> {
      await this.press('创建身份');
      await this.signIn('使用 Google 账号创建', `${name}@example.com`);
      const did = await page.getByText(/^[0-9a-f]{32}$/).textContent();
      await this.press('开始聊天');
      await this.see('还没有聊天');
      return canonicalDid(did ?? '');
    },

    write: (field: string, text: string) =>
      page.getByRole('textbox', { name: field }).filter(seen).fill(text),

    /** Opens the menu of a message and presses an entry. */
    async choose(message: string, action: string): Promise<void> {
      const shown = page.getByLabel(message, { exact: true }).filter(seen);
      await shown.last().click({ button: 'right' });
      await this.press(action);
    },

    /** Tells the page that the user has switched to another browser tab, or back to this one. */
    turnToPage: (isShown: boolean) =>
      page.evaluate((hidden) => {
        Object.defineProperty(document, 'hidden', { configurable: true, value: hidden });
        document.dispatchEvent(new Event('visibilitychange'));
      }, !isShown),

    /** Waits until a message has this mark, for example "已送达". */
    seeMark: (mark: string) => page.getByRole('img', { name: mark }).filter(seen).last().waitFor(),

    /**
     * Waits until the page shows this text. If it goes by itself, like a notice, call this together
     * with the press that brings it: on a busy machine, a press can take longer than the notice.
     */
    see: (text: string | RegExp) => page.getByText(text).filter(seen).first().waitFor(),

    /**
     * Saves a screenshot, the browser's log, and the texts and buttons that a screen reader finds.
     */
    async keep(folder: string): Promise<void> {
      await keepLog(folder, name, `${log.join('\n')}\n`);
      await writeFile(join(folder, `${name}.yml`), await page.locator('body').ariaSnapshot());
      await page.screenshot({ path: join(folder, `${name}.png`) });
    },
  };
}
