import { get } from 'idb-keyval';
import { expect, test } from 'vitest';
import { createStore } from './create-store.web';

test('a page that falls asleep while it writes keeps no other one out', async () => {
  const store = createStore('shared', 'texts');
  expect(await get('key', store)).toBeUndefined();
  // In tests, databases get longer names than they are opened by.
  const databases = await indexedDB.databases();
  const page = new Worker(new URL('./sleeping-page.worker.ts', import.meta.url), {
    type: 'module',
    name: databases.find(({ name }) => name?.endsWith('/shared'))?.name,
  });
  const heard: unknown[] = [];
  page.onmessage = ({ data }) => heard.push(data);
  await expect.poll(() => heard).toEqual(['asleep']);

  expect(await get('key', store)).toBe('text');
  expect(heard).toEqual(['asleep']);
  page.terminate();
});
