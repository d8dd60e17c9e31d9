import { expect, test } from 'vitest';
import { type HeldScan, pullGroupPages } from './group-page-pull';

/**
 * A number is the epoch of the key that decrypts the message. 0: it needs no key. "key 3": it
 * brings that key.
 */
type Message = number | string;

/**
 * Sets up the store's pages, and what the phone keeps between two pulls. A cursor is the number of
 * pages read.
 */
function setUp(pages: Message[][]) {
  const keys = new Set([0]);
  const kept: { cursor: number | undefined; scan: HeldScan<number> | undefined } = {
    cursor: undefined,
    scan: undefined,
  };
  let opened: Message[] = [];
  let pulled: number[] = [];

  async function pull({ maxPages = 100, prefetch = false } = {}) {
    pulled = [];
    opened = [];
    await pullGroupPages<Message, number>({
      ...kept,
      ...{ maxPages, prefetch },
      revisit: async (epochs) => epochs.some((epoch) => keys.has(epoch)),
      async pull(cursor = 0) {
        pulled.push(cursor);
        return { messages: pages[cursor] ?? [], next: cursor + 1, end: cursor + 1 >= pages.length };
      },
      async process(message) {
        const epoch = Number(`${message}`.replace('key ', ''));
        if (message !== epoch) {
          const isNew = !keys.has(epoch);
          keys.add(epoch);
          return isNew ? 'key' : 'done';
        }
        if (!keys.has(epoch)) return { held: epoch };
        opened.push(message);
        return 'done';
      },
      commit: async (cursor) => void Object.assign(kept, { cursor }),
      saveScan: async (scan) => void Object.assign(kept, { scan }),
    });
    return { ...kept, pulled, opened };
  }
  return { pull, keys };
}

test.each([false, true])('opens everything once, prefetching: %s', async (prefetch) => {
  const { pull } = setUp([[0], [0, 0], [0]]);
  expect(await pull({ prefetch })).toEqual({
    ...{ cursor: 3, scan: undefined, pulled: [0, 1, 2], opened: [0, 0, 0, 0] },
  });
});

test('looks behind a message without key, but comes back to it', async () => {
  const { pull, keys } = setUp([[0], [5], [0], [6]]);
  const scan = { anchor: 1, next: 2, held: [5] };
  expect(await pull({ maxPages: 2 })).toMatchObject({ cursor: 1, scan });
  const further = { anchor: 1, next: 4, held: [5, 6] };
  expect(await pull()).toMatchObject({ cursor: 1, scan: further, pulled: [2, 3] });

  keys.add(6).add(5);
  // A pull that ends before it has read anything.
  expect(await pull({ maxPages: 0 })).toMatchObject({ cursor: 1, scan: undefined });
  const end = { cursor: 4, scan: undefined, pulled: [1, 2, 3], opened: [5, 0, 6] };
  expect(await pull()).toEqual(end);
});

test('begins anew when a later message brings the key, once', async () => {
  const { pull } = setUp([[5, 6], ['key 5'], ['key 6'], [0]]);
  expect(await pull({ prefetch: true })).toMatchObject({
    ...{ cursor: undefined, scan: { next: 4, held: [6] }, opened: [5, 0] },
  });
  expect(await pull()).toMatchObject({ cursor: 4, scan: undefined, opened: [5, 6, 0] });
});

test('with too many missing keys the next pull looks at everything again', async () => {
  const { pull } = setUp([Array.from({ length: 17 }, (_, index) => index + 1), [0]]);
  expect((await pull()).scan).toEqual({ anchor: undefined, next: 2 });
  expect((await pull()).pulled).toEqual([0, 1]);
});
