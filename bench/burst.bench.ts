/**
 * Measures many texts that arrive at once while the user types, on a page as slow as a mid-range
 * phone. Another build can take turns with this one: `AGAINST=../before/dist npm run bench --
 * burst`.
 */
import type { Did } from '@/lib/did';
import { createPhone } from '../e2e/browser-phone.ts';
import { manyChats } from '../e2e/many-chats.ts';
import { buildWebApp } from '../scripts/build-web-app.ts';
import { openApp } from './browser/open-app.ts';
import { report, sized, timed } from './measure.ts';
import { pause, startPhones } from './phones.ts';

const ROUNDS = sized(3, 1);
const TEXTS = sized(300, 10);
const QUIET_KEYS = 20;
const BETWEEN_KEYS_MS = 100;
/** How many times slower than this machine the page runs. */
const SLOWED = 4;

const phones = await startPhones();
const [friend, silent, me] = [
  await phones.join('friend'),
  await phones.join('silent'),
  await phones.join('me'),
];
// The browser continues as the same device, so it needs the keys of the headless phone.
const device = await me.phone.deviceSession();
if (!device) throw new Error('Nobody is signed in');
await me.phone.stop();
const app = await openApp({ config: phones.network.config });
const page = await app.openPhone(device);
const fill = manyChats(500, sized(50_000, 500));
await page.evaluate((sql) => appStores().database.getAccountDb()?.execAsync(sql), fill);
page.setDefaultTimeout(300_000);
const screen = createPhone('me', page);
const browser = await page.context().newCDPSession(page);
// The browser itself reports the time from each key press to the frame that shows it, unless that
// is less than 16 ms. A script in the page would measure longer times, because it has to wait for
// the texts that arrive. The console is turned off, because logging is slow only while a debugger
// reads it.
await page.addInitScript(`
  for (const level of ['debug', 'info', 'log', 'warn']) console[level] = () => {};
  globalThis.keyTimes = [];
  new PerformanceObserver((list) => {
    for (const { name, duration } of list.getEntries()) {
      if (name === 'keypress') keyTimes.push(duration);
    }
  }).observe({ type: 'event', durationThreshold: 16 });`);

let sent = 0;
await friend.phone.write(me.did, 'Hello');

const build = await buildWebApp();
const against = process.env.AGAINST;
const played: Played[] = [];
const yardsticks: Pick<Played, 'burstMs' | 'keyMs'>[] = [];
for (let round = 0; round < ROUNDS; round++) {
  const now = await play(build);
  played.push(now);
  yardsticks.push(
    against
      ? await play(against)
      : { burstMs: await timed(() => burstTo(silent.did, hear)), keyMs: now.quietKeyMs },
  );
}
const other = against && 'another build';
report(`${TEXTS} texts in the open chat, against ${other ?? 'a phone that shows nothing'}`, {
  workTimes: played.map(({ burstMs }) => burstMs),
  yardstickTimes: yardsticks.map(({ burstMs }) => burstMs),
});
report(`nine keys in ten meanwhile, against ${other ?? 'a quiet chat'}`, {
  workTimes: played.map(({ keyMs }) => keyMs),
  yardstickTimes: yardsticks.map(({ keyMs }) => keyMs),
});

await app.close();
await phones.stop();

interface Played {
  burstMs: number;
  /** The measured time within which nine key presses in ten were shown while texts arrived. */
  keyMs: number;
  quietKeyMs: number;
}

async function play(folder: string): Promise<Played> {
  await app.publish(folder);
  await page.goto(app.address);
  // Without the "…", a DID that ends in "487" would open the chat with "Ben 487".
  await screen.press(`…${friend.did.slice(-3)}`);
  const field = page.getByRole('textbox', { name: '输入消息' });
  await field.click();
  // After its start, the app is busy for a while, and asks the stores about each conversation.
  await pause(sized(5000, 0));
  await page.waitForLoadState('networkidle');
  await browser.send('Emulation.setCPUThrottlingRate', { rate: SLOWED });
  let quietKeys = 0;
  const quietKeyMs = await typeUntil(() => ++quietKeys > QUIET_KEYS);

  let isOver = false;
  const typing = typeUntil(() => isOver);
  const burstMs = await timed(() => burstTo(me.did, see));
  isOver = true;
  const keyMs = await typing;
  await browser.send('Emulation.setCPUThrottlingRate', { rate: 1 });
  // Otherwise the next round would begin with this text, which the app keeps as a draft.
  await field.fill('');
  return { burstMs, keyMs, quietKeyMs };
}

async function burstTo(did: Did, arrive: (text: string) => Promise<void>): Promise<void> {
  for (let text = 0; text < TEXTS; text++) {
    sent += 1;
    void friend.phone.write(did, `Text ${sent}.`);
  }
  await arrive(`Text ${sent}.`);
}

function see(text: string): Promise<void> {
  return page.locator('section').getByText(text).waitFor();
}

function hear(text: string): Promise<void> {
  return silent.phone.received(friend.did, text);
}

async function typeUntil(isOver: () => boolean): Promise<number> {
  await page.evaluate('keyTimes.length = 0');
  while (!isOver()) await page.keyboard.press('a', { delay: BETWEEN_KEYS_MS });
  const times: number[] = await page.evaluate('keyTimes');
  return times.toSorted((a, b) => a - b)[Math.floor(times.length * 0.9)] ?? Number.NaN;
}
