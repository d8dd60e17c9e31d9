/** Measures what the browser downloads before a new user sees the app, in compressed kilobytes. */
import { chromium, type Request } from 'playwright';
import { settingsFor } from '../localnet/settings.ts';
import { serveWebApp } from '../localnet/web-app.ts';
import { buildWebApp } from '../scripts/build-web-app.ts';
import { launchOptions } from '../test/chromium.ts';

/** If this limit is exceeded, find what was added, and load it with `import()` when needed. */
const MOST_SCRIPT_KB = 1210;

const app = await serveWebApp({
  folder: await buildWebApp(),
  config: settingsFor('http://127.0.0.1:9', '/ip4/127.0.0.1/tcp/9/ws/p2p/nobody'),
});
const browser = await chromium.launch(launchOptions);

for (const locale of ['zh-CN', 'en-US']) {
  const sizes = await firstVisit(locale);
  const kinds = [...sizes].map(([kind, kb]) => `${kind} ${Math.round(kb)}`);
  console.log(`${Math.round(sum([...sizes.values()]))} kB  ${locale} (${kinds.join(', ')})`);
  if ((sizes.get('script') ?? 0) > MOST_SCRIPT_KB) {
    console.log(`        TOO LARGE: at most ${MOST_SCRIPT_KB} kB of scripts`);
    process.exitCode = 1;
  }
}

await browser.close();
await app.stop();

async function firstVisit(locale: string): Promise<Map<string, number>> {
  const page = await browser.newPage({ locale, viewport: { width: 402, height: 874 } });
  const loaded: Request[] = [];
  page.on('requestfinished', (request) => loaded.push(request));
  await page.goto(`http://localhost:${app.port}`);
  await page.getByRole('heading').first().waitFor();
  await page.evaluate(() => document.fonts.ready);
  await page.waitForFunction(() => [...document.images].every(({ complete }) => complete));

  // Counts only requests that began before the last font or picture had loaded. Later ones delay
  // nobody.
  const seen = loaded.filter((request) => /font|image/.test(request.resourceType()));
  const shownAt = Math.max(...seen.map(endOf));
  const sizes = new Map<string, number>();
  for (const request of loaded.filter((request) => request.timing().startTime < shownAt)) {
    const kind = request.resourceType();
    const { responseBodySize } = await request.sizes();
    sizes.set(kind, (sizes.get(kind) ?? 0) + responseBodySize / 1000);
  }
  await page.close();
  return sizes;
}

function endOf(request: Request): number {
  const { startTime, responseEnd } = request.timing();
  return startTime + responseEnd;
}

function sum(values: number[]): number {
  return values.reduce((total, value) => total + value, 0);
}
