import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createListReader } from './list-reader';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test.each([
  ['always has a new page', (page: number) => `${page}`, 100],
  ['goes round in a circle', (page: number) => `${page % 7}`, 8],
])('a list that %s never counts as whole, and is read less and less', async (_, next, most) => {
  const read = createListReader(() => new Error('incomplete'));
  let pages = 0;
  const readPage = async () => {
    pages += 1;
    return { entries: Array(50).fill('Ann'), nextCursor: next(pages) };
  };
  for (let seconds = 0; seconds < 3600; seconds += 20) {
    await expect(read('list', readPage)).rejects.toThrow('incomplete');
    vi.advanceTimersByTime(20_000);
  }
  // After the first few minutes, the list is read every two minutes.
  expect(pages).toBeLessThanOrEqual(35 * most);

  vi.advanceTimersByTime(120_000);
  const ending = async (cursor: string) => ({ entries: [cursor], nextCursor: cursor ? '' : 'b' });
  expect(await read('list', ending)).toEqual(['', 'b']);
});

test('a list with one entry on each page is whole, also after an error and for two who read it', async () => {
  const read = createListReader(() => new Error('incomplete'));
  const names = Array.from({ length: 90 }, (_, index) => `${index}`);
  let isDown = true;
  const readPage = async (cursor: string) => {
    const at = Number(cursor);
    if (at === 60 && isDown) throw new Error('offline');
    return { entries: names.slice(at, at + 1), nextCursor: names[at + 1] };
  };
  await expect(read('list', readPage)).rejects.toThrow('offline');
  isDown = false;
  const lists = await Promise.all([read('list', readPage), read('list', readPage)]);
  expect(lists).toEqual([names, names]);
});
