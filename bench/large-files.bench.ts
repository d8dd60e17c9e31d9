import { mkdtemp, rm, truncate, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { chromium } from 'playwright';
import { ready } from '@/platform/primitives/libsodium';
import { sealMedia } from '@/services/crypto';
import { createPhone } from '../e2e/browser-phone.ts';
import { serveWebApp } from '../localnet/web-app.ts';
import { buildWebApp } from '../scripts/build-web-app.ts';
import { launchOptions } from '../test/chromium.ts';
import { compare, report, sized, timed } from './measure.ts';
import { startPhones } from './phones.ts';

const MIB = 1024 * 1024;
const CHUNK = 8 * MIB;
const LARGE = 100 * MIB;

const { network, join: joinPhone, stop } = await startPhones();
const [ann, ben] = [await joinPhone('ann'), await joinPhone('ben')];
let sent = 0;

/** Sends a file, and waits until it has been downloaded to the other phone. */
async function deliver(uri: string): Promise<void> {
  sent += 1;
  const name = `${sent}.bin`;
  const received = ben.phone.receiveLargeFile(ann.did, name);
  await ann.phone.sendLargeFile(ben.did, uri, name);
  await received;
}

const peaks = async () =>
  (await Promise.all([ann, ben].map(({ phone }) => phone.peakMemory()))).map(
    (bytes) => bytes / MIB,
  );

await deliver(await ann.phone.makeLargeFile(CHUNK));
const before = await peaks();
const large = await ann.phone.makeLargeFile(LARGE);
await deliver(large);
const after = await peaks();
for (const [index, who] of ['sender', 'receiver'].entries()) {
  report(`memory of the ${who} of 100 MiB, against 64 MiB more than for 8 MiB`, {
    workTimes: [after[index] ?? Number.NaN],
    yardstickTimes: [(before[index] ?? Number.NaN) + 64],
    ...{ atMost: 1, unit: 'MiB' },
  });
}

await compare('sending 100 MiB, against sealing, a bare PUT and GET, and opening', {
  atMost: 1.3,
  rounds: 3,
  work: () => deliver(large),
  yardstick: () => ann.phone.transferBarely(LARGE),
});

await ready;
const folder = await mkdtemp(join(tmpdir(), 'bench-large-'));
const app = await serveWebApp({ folder: await buildWebApp(), config: network.config });
const context = await chromium.launchPersistentContext(join(folder, 'profile'), {
  ...launchOptions,
  locale: 'zh-CN',
  viewport: { width: 402, height: 874 },
});
const page = context.pages()[0] ?? (await context.newPage());
await page.goto(`http://localhost:${app.port}`);
const cat = createPhone('cat', page);
const did = await cat.signUp();
await cat.press('新建聊天');
await cat.press('新建联系人');
await cat.write('搜索 DID / 用户名', ben.did);
await cat.press(ben.did.slice(-3));
await cat.press('完成');
await cat.press('发消息');

/**
 * Sends a large file. Returns the duration of the longest task that blocked the page, in
 * milliseconds.
 */
async function sendFromBrowser(name: string): Promise<number> {
  const file = join(folder, name);
  await writeFile(file, '');
  await truncate(file, LARGE);
  await cat.press('附件');
  await page.getByRole('tab', { name: '文件' }).click();
  const [chooser] = await Promise.all([
    page.waitForEvent('filechooser'),
    cat.press('从文件中选择'),
  ]);
  const tasks = await page.evaluateHandle(() => {
    // The browser reports only tasks longer than 50 ms. If there are none, 50 ms counts as the
    // longest.
    const durations = [50];
    const observer = new PerformanceObserver((list) => {
      for (const { duration } of list.getEntries()) durations.push(duration);
    });
    observer.observe({ entryTypes: ['longtask'] });
    return durations;
  });
  await chooser.setFiles(file);
  await ben.phone.receiveLargeFile(did, name);
  return tasks.evaluate((durations) => Math.max(...durations));
}

const longest: number[] = [];
const seals: number[] = [];
for (const name of ['a.bin', 'b.bin', 'c.bin'].slice(0, sized(3, 1))) {
  longest.push(await sendFromBrowser(name));
  seals.push(await timed(() => sealMedia(new Uint8Array(CHUNK))));
}
report('longest task of the page that sends 100 MiB, against sealing 8 MiB', {
  ...{ workTimes: longest, yardstickTimes: seals, atMost: 2 },
});

await context.close();
await app.stop();
await rm(folder, { recursive: true });
await stop();
