import { afterEach, expect, test, vi } from 'vitest';
import { addSecret, type Driver, SECRET } from './database.cases';
import { DATABASE_IN_USE } from './database.types';

const workers: Worker[] = [];
/** Takes the place of the next worker's file. */
let instead: string | URL | undefined;
vi.stubGlobal(
  'Worker',
  class extends Worker {
    constructor(...[file, options]: ConstructorParameters<typeof Worker>) {
      super(instead ?? file, options);
      instead = undefined;
      workers.push(this);
    }
  },
);
afterEach(closeTabs);

function closeTabs() {
  for (const worker of workers.splice(0)) worker.terminate();
}

let tabs = 0;

/** Loads the module again, with a worker of its own. To the database this is another tab. */
const openTab = (): Promise<Driver> =>
  import(/* @vite-ignore */ `${new URL('./database.web.ts', import.meta.url)}?tab=${++tabs}`);

test('survives reloads and lets in one tab at a time', async () => {
  expect(await addSecret(await openTab())).toBe(1);
  closeTabs();
  expect(await addSecret(await openTab())).toBe(2);

  const second = await openTab();
  await expect(addSecret(second)).rejects.toMatchObject({ code: DATABASE_IN_USE });
  workers.shift()?.terminate();
  expect(await addSecret(second)).toBe(3);
});

test('lets in the next page when the browser puts this one to sleep', async () => {
  const count = await addSecret(await openTab());
  dispatchEvent(new PageTransitionEvent('pagehide', { persisted: true }));
  expect(await addSecret(await openTab())).toBe(count + 1);
});

test('waits for its worker where that could not be fetched at once', async () => {
  instead = '/missing.js';
  expect(await addSecret(await openTab())).toBeGreaterThan(0);
  expect(workers).toHaveLength(2);
});

test('opens where the browser refuses to open the folder a second time', async () => {
  instead = new URL('./refused-folder.worker.ts', import.meta.url);
  expect(await addSecret(await openTab())).toBeGreaterThan(0);
});

test("leaves nothing readable in the browser's files", async () => {
  await addSecret(await openTab());
  closeTabs();
  const folder = await (await navigator.storage.getDirectory()).getDirectoryHandle('databases');
  let content = '';
  for await (const entry of folder.values()) {
    if (entry.kind === 'file') content += await (await entry.getFile()).text();
  }
  expect(content.length).toBeGreaterThan(4096);
  expect(content).not.toContain('SQLite format 3');
  expect(content).not.toContain(SECRET);
});
