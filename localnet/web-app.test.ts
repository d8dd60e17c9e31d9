import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { runInNewContext } from 'node:vm';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { Listening } from './loopback.ts';
import { findPort } from './loopback.ts';
import { APP_ORIGIN } from './settings.ts';
import { serveWebApp } from './web-app.ts';

const SCRIPT = `_expo/entry-${'0a'.repeat(16)}.js`;
const folder = mkdtempSync(join(tmpdir(), 'web-app-'));
let app: Listening;

beforeAll(async () => {
  mkdirSync(join(folder, '_expo'));
  writeFileSync(
    join(folder, 'index.html'),
    '<html><head lang="en"><title>App</title></head></html>',
  );
  writeFileSync(join(folder, SCRIPT), 'run()'.repeat(1000));
  writeFileSync(join(folder, 'a b.txt'), 'text');
  const config = { text: '</script>$&', back: `${APP_ORIGIN}/back` };
  app = await serveWebApp({ folder, config });
});
afterAll(async () => {
  await app.stop();
  rmSync(folder, { recursive: true });
});

const get = (path: string, headers = {}, host = '127.0.0.1') =>
  fetch(`http://${host}:${app.port}${path}`, { headers });

test.each(['/', '/chats/1?x=/a', '/index.html', '/%E0%A4%A'])(
  'gives the page for %s, with the configuration',
  async (path) => {
    const response = await get(path, {}, 'localhost');
    expect(response.headers.get('cache-control')).toBe('no-cache');
    const page = await response.text();
    const [, script = ''] = /<head lang="en"><script>(.*?)<\/script><title>/.exec(page) ?? [];
    const window = { location: { origin: 'http://localhost:1' } } as Record<string, unknown>;
    runInNewContext(script, Object.assign(window, { globalThis: window }));
    expect(window.messengerConfig).toEqual({
      text: '</script>$&',
      back: 'http://localhost:1/back',
    });
  },
);

test('files come whole, compressed once, and are kept by the browser', async () => {
  const script = await get(`/${SCRIPT}`);
  expect(await script.text()).toBe('run()'.repeat(1000));
  expect(script.headers.get('content-encoding')).toBe('gzip');
  expect(script.headers.get('cache-control')).toContain('immutable');

  const text = await get('/a%20b.txt');
  const unchanged = await get('/a%20b.txt', { 'If-None-Match': text.headers.get('etag') });
  expect(unchanged.status).toBe(304);
});

test.each(['/_expo/gone.js', '/..%2f..%2fetc/passwd', '/..%5C..%5Cetc/passwd'])(
  'never gives %s',
  async (path) => {
    const response = await get(path);
    expect(await response.text()).not.toContain('root:');
    if (path.startsWith('/_expo')) expect(response.status).toBe(404);
  },
);

test('finds another port when one is taken', async () => {
  expect(await findPort(app.port)).toBeGreaterThan(app.port);
});
