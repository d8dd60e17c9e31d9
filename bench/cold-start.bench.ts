import type { Page } from 'playwright';
import { openApp } from './browser/open-app.ts';
import { compare } from './measure.ts';

const { address, openPhone, publish, close } = await openApp();

const numbersUpTo = (count: number) =>
  `WITH RECURSIVE numbers (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers WHERE n < ${count})`;

/** The messages of different people lie between each other, as they arrive. */
async function openPhoneWith(people: number, messages: number): Promise<Page> {
  const page = await openPhone();
  const fill = `
    BEGIN;
    ${numbersUpTo(people)}
    INSERT INTO conversation (id, kind, peer_did, title_cache, last_ts, updated_at)
      SELECT 'c' || n, 'direct', 'did:zq:' || printf('%032x', n), 'Ben ' || n, n, n FROM numbers;
    ${numbersUpTo(messages)}
    INSERT INTO message (id, conv_id, body, search_text, ts, created_at, order_l, order_dev, order_seq)
      SELECT 'd1:' || n, 'c' || (1 + n % ${people}), 'Shall we meet at the station?',
        'Shall we meet at the station?', n, n, n, 'd1', n FROM numbers;
    COMMIT;
    PRAGMA wal_checkpoint(TRUNCATE);`;
  await page.evaluate((sql) => appStores().database.getAccountDb()?.execAsync(sql), fill);
  return page;
}

// They fill the screen, so both have the same to draw.
const few = await openPhoneWith(10, 10);
const many = await openPhoneWith(500, 50_000);
await publish();

async function start(page: Page): Promise<void> {
  await page.goto(address, { waitUntil: 'commit' });
  // Looks at each frame, where a locator may take half a second to look again.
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
