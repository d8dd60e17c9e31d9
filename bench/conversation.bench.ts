import type { Page } from 'playwright';
import { openApp } from './browser/open-app.ts';
import { compare, sized } from './measure.ts';

const { openPhone, close } = await openApp();

/** Opens a conversation with this many messages, all of them in memory. */
async function openConversation(count: number): Promise<Page> {
  const page = await openPhone();
  const texts = Array.from({ length: count }, (_, number) =>
    'Shall we meet at the station? '.repeat(1 + (number % 4)),
  );
  await page.evaluate((texts) => openTalk(texts), texts);
  await page.getByTestId('chat-message-input').waitFor();
  return page;
}

/**
 * Types letter by letter. Waits for the new layout after each letter, but not until the screen
 * shows it.
 */
const write = (page: Page) =>
  page.getByTestId('chat-message-input').evaluate(async (field) => {
    field.focus();
    const letters = [...'Yes, at the usual time.'];
    for (const letter of letters) {
      document.execCommand('insertText', false, letter);
      await Promise.resolve();
      field.getBoundingClientRect();
    }
    for (const _ of letters) document.execCommand('delete');
  });

/** Scrolls up and down again, in the steps of a fast finger. */
const scroll = (page: Page) =>
  page.locator('section').evaluate(async (list) => {
    for (let step = -50; step <= 50; step++) {
      list.scrollTop = (Math.abs(step) - 50) * 100;
      list.dispatchEvent(new Event('scroll'));
      await Promise.resolve();
      list.getBoundingClientRect();
    }
  });

const [few, many] = [await openConversation(100), await openConversation(sized(10_000, 1000))];
// The database is still writing the messages, which would slow down the measurement.
await many.waitForTimeout(sized(30_000, 0));

await compare('writing below 10,000 messages, against 100', {
  work: () => write(many),
  yardstick: () => write(few),
  atMost: 1.5,
});
await compare('scrolling through 10,000 messages, against 100', {
  work: () => scroll(many),
  yardstick: () => scroll(few),
  atMost: 1.5,
});

const longWinded = await openConversation(100);
await longWinded
  .getByTestId('chat-message-input')
  .fill('Shall we meet at the station?\n'.repeat(666));
await compare('writing behind 20,000 characters, against none', {
  work: () => write(longWinded),
  yardstick: () => write(few),
  atMost: 2,
});

await close();
