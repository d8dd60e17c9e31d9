import type { Page } from 'playwright';
import { manyChats } from '../e2e/many-chats.ts';
import { openApp } from './browser/open-app.ts';
import { compare } from './measure.ts';

const { address, openPhone, publish, close } = await openApp();

async function openPhoneWith(people: number, messages: number): Promise<Page> {
  const page = await openPhone();
  const fill = manyChats(people, messages);
  await page.evaluate((sql) => appStores().database.getAccountDb()?.execAsync(sql), fill);
  return page;
}

// Ten conversations fill the screen, so `few` and `many` have the same to draw.
const few = await openPhoneWith(10, 10);
const many = await openPhoneWith(500, 50_000);
await publish();

async function start(page: Page): Promise<void> {
  await page.goto(address, { waitUntil: 'commit' });
  // The text is checked at each frame, because a locator may wait half a second between two checks.
  await page.waitForFunction(() => document.getElementById('root')?.textContent?.includes('Ben'));
}

await compare('the start with 500 conversations and 50,000 messages, against 10 of each', {
  rounds: 20,
  prepare: () => Promise.all([few, many].map((page) => page.goto('about:blank'))),
  work: () => start(many),
  yardstick: () => start(few),
  atMost: 1.5,
});

await close();
