import { expect, test, vi } from 'vitest';
import { wait } from '@/lib/wait';
import { wireToGroupMessage } from '@/services/groups/wire/group-wire-message';
import { ServiceError } from '@/services/http/service-error';
import { hlcEncode10 } from '@/services/relay/addresses';
import { BACKGROUND_SLOTS_PER_HOST, forgetSilentHosts, inBackgroundLane } from './background-lane';
import { bytesToB64 } from './bytes';
import { parseMsgType } from './message-type-names';
import {
  encodeCursor,
  parsePulled,
  pullMessages,
  readPulled,
  type StoredMessage,
} from './stored-messages';

test('types come by name or number', () => {
  const types = [
    'MESSAGE_TYPE_TEXT',
    'TEXT',
    'GROUP_MESSAGE',
    'CALL_GROUP_CTRL',
    17,
    '17',
    '',
    undefined,
  ];
  expect(types.map(parseMsgType)).toEqual([5, 5, 5, 30, 17, 17, 0, 0]);

  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  expect(['constructor', 'constructor'].map(parseMsgType)).toEqual([-1, -1]);
  expect(warn).toHaveBeenCalledOnce();
});

test('a damaged message holds up nobody', () => {
  const sender = bytesToB64(new Uint8Array(16));
  const empty = parsePulled({ sender });
  expect(empty).toMatchObject({ seq: 0, hlc: { l: 0, c: 0 }, bundle: { wraps: [] } });
  expect(parsePulled({ sender, ackMarks: [], messageContent: '/w==' })).toEqual(empty);
});

test.each<object | null>([
  { messageId: { senderSeq: '9007199254740992' } },
  { messageId: { senderSeq: '18446744073709551615' } },
  { messageId: { senderSeq: '-1' } },
  { messageId: { senderSeq: 'constructor' } },
  { hlc: { physicalTime: '1e300' } },
  { hlc: { logicalCounter: 0.5 } },
  { timestamp: '0x10' },
  { ackMarks: [{ watermarkSeq: '9007199254740993' }] },
  null,
])('%j is left out of its page, and the others stay', (damaged) => {
  vi.spyOn(console, 'warn').mockReturnValue();
  const sender = bytesToB64(new Uint8Array(16));
  const good = { sender, messageId: { senderSeq: '9007199254740991' } };
  const message = damaged && ({ sender, ...damaged } as StoredMessage);
  expect(readPulled([message as StoredMessage, good])).toMatchObject([
    { seq: Number.MAX_SAFE_INTEGER },
  ]);
  expect(() => wireToGroupMessage(message as StoredMessage)).toThrow();
});

test('a few reads of a host run at once, the others in turn', async () => {
  const begun: string[] = [];
  const ends: (() => void)[] = [];
  const read = (name: string, store = 'https://store.example/a') =>
    inBackgroundLane(store, () => {
      begun.push(name);
      return new Promise<void>((resolve, reject) =>
        ends.push(name === 'a' ? () => reject(new Error('down')) : resolve),
      );
    });
  const [first, ...rest] = ['a', 'b', 'c', 'd', 'e'].map((name) => read(name));
  rest.push(read('other', 'https://other.example'));
  expect(begun).toEqual(['a', 'b', 'c', 'other']);
  expect(BACKGROUND_SLOTS_PER_HOST).toBe(3);

  ends[0]?.();
  await expect(first).rejects.toThrow('down');
  expect(begun).toEqual(['a', 'b', 'c', 'other', 'd']);
  for (let turn = 1; turn < 6; turn += 1) {
    await vi.waitFor(() => expect(ends.length).toBeGreaterThan(turn));
    ends[turn]?.();
  }
  await Promise.all(rest);
  expect(begun.at(-1)).toBe('e');
});

test('over a slow line pages are small, until they come quickly again', async () => {
  vi.useFakeTimers();
  let msEach = 500;
  const sizes: number[] = [];
  vi.stubGlobal(
    'fetch',
    async (_url: string, { body, signal }: { body: string; signal: AbortSignal }) => {
      const { limit } = JSON.parse(body);
      sizes.push(limit);
      await wait(limit * msEach, signal);
      signal.throwIfAborted();
      return Response.json({ messages: [] });
    },
  );
  const request = { did: '', deviceId: '', sessionId: '', limit: 50 };
  const pull = async () => {
    const reply = pullMessages('https://slow.example', request).catch(({ code }) => code);
    await vi.advanceTimersByTimeAsync(20_000);
    return reply;
  };
  expect(await pull()).toBe('ERR_TIMEOUT');
  expect([await pull(), await pull()]).toEqual([{ messages: [] }, { messages: [] }]);
  msEach = 1;
  for (const _ of [1, 2, 3, 4]) await pull();
  vi.useRealTimers();
  expect(sizes).toEqual([50, 10, 10, 10, 20, 40, 50]);
});

test('a place in the future is asked about once, and stays only if its message is there', async () => {
  const places: (string | undefined)[] = [];
  let isThere = true;
  vi.stubGlobal('fetch', async (_url: string, { body }: { body: string }) => {
    const { startToPullIndex } = JSON.parse(body);
    places.push(startToPullIndex?.senderSeq);
    const isFound = isThere && startToPullIndex?.senderSeq === '0';
    return Response.json({ messages: isFound ? [{}] : [] });
  });
  const clock = hlcEncode10({ l: Date.now() + 3_600_000, c: 0 });
  const startToPullIndex = encodeCursor(clock, new Uint8Array(16), 7);
  const request = { did: '', deviceId: '', sessionId: 'future', limit: 50, startToPullIndex };
  for (const _ of [1, 2]) await pullMessages('https://store.example', request);
  expect(places).toEqual(['7', '0', '7']);
  // Without it, the place is false, and the chat is read from its beginning.
  isThere = false;
  await pullMessages('https://store.example', { ...request, sessionId: 'false future' });
  expect(places.slice(3)).toEqual(['7', '0', undefined]);
});

test('messages behind empty pages come with the same pull, but endless empty pages end', async () => {
  const placeOf = (seq: number) => encodeCursor(new Uint8Array(10), new Uint8Array(16), seq);
  let [messagesFrom, requests] = [3, 0];
  vi.stubGlobal('fetch', async (_url: string, { body }: { body: string }) => {
    requests += 1;
    const from = Number(JSON.parse(body).startToPullIndex?.senderSeq ?? 0);
    const messages = from >= messagesFrom ? [{ timestamp: '7' }] : [];
    return Response.json({ messages, maxPullIndex: placeOf(from + 1), reachedEnd: false });
  });
  const pull = () =>
    pullMessages('https://partial.example', { did: '', deviceId: '', sessionId: '', limit: 50 });
  expect(await pull()).toMatchObject({ messages: [{ timestamp: '7' }], maxPullIndex: placeOf(4) });
  [messagesFrom, requests] = [Number.POSITIVE_INFINITY, 0];
  // The next pull begins where this one did, because the store may have made up the place.
  expect(await pull()).toEqual({ messages: [], reachedEnd: false });
  expect(requests).toBeLessThan(200);
});

test('a store that only repeats the last known message has no more, whatever it says', async () => {
  const last = encodeCursor(new Uint8Array(10), new Uint8Array(16), 7);
  const page = { messages: [{ timestamp: '7' }], maxPullIndex: last, reachedEnd: false };
  vi.stubGlobal('fetch', async () => Response.json(page));
  const request = { did: '', deviceId: '', sessionId: 'repeats', limit: 50 };
  const pull = (place = {}) => pullMessages('https://store.example', { ...request, ...place });
  expect(await pull()).toEqual(page);
  expect(await pull({ startToPullIndex: last })).toEqual({ ...page, reachedEnd: true });
});

/** Reads page after page of these chats until all of them rest. Returns the number of pages. */
async function readOn(store: string, chats: readonly string[], entries: number): Promise<number> {
  const page = { messages: Array(entries).fill({ timestamp: '7' }), reachedEnd: false };
  const ask = vi.fn(async () => Response.json(page));
  vi.stubGlobal('fetch', ask);
  const awake = new Set(chats);
  while (awake.size > 0 && ask.mock.calls.length < 7000) {
    for (const sessionId of awake) {
      await pullMessages(store, { did: '', deviceId: '', sessionId, limit: 50 }).catch((error) => {
        expect(error.code).toBe('ERR_LIST_RESTS');
        awake.delete(sessionId);
      });
    }
  }
  return ask.mock.calls.length;
}

test('a store whose chats never end is asked less, but for those that are not to blame', async () => {
  vi.useFakeTimers();
  const store = 'https://endless.example';
  expect(await readOn(store, ['endless'], 1)).toBe(600);
  expect(await readOn(store, ['endless', 'long'], 10)).toBeGreaterThan(2900);
  vi.advanceTimersByTime(60_000);
  expect(await readOn(store, ['endless', 'long'], 1)).toBeLessThan(40);

  // A chat without news says nothing about the endless one. After the end of a long one it may only
  // be long, too.
  const pagesAfterEndOf = async (sessionId: string) => {
    vi.advanceTimersByTime(2000);
    vi.stubGlobal('fetch', async () => Response.json({ reachedEnd: true }));
    await pullMessages(store, { did: '', deviceId: '', sessionId, limit: 50 });
    return readOn(store, ['endless'], 1);
  };
  expect(await pagesAfterEndOf('quiet')).toBeLessThan(5);
  expect(await pagesAfterEndOf('long')).toBe(600);

  const chats = Array.from({ length: 50 }, (_, chat) => `${chat}`);
  expect(await readOn('https://liar.example', chats, 1)).toBe(600);
  vi.useRealTimers();
});

test.each([
  ['50,000 messages', { pages: 1000, entries: 50, chats: 6 }],
  ['messages that come three at a time', { pages: 300, entries: 3, chats: 6 }],
])('a new device reads %s of each chat without a rest', async (_, { pages, entries, chats }) => {
  const names = Array.from({ length: chats }, (_, chat) => `${chat}`);
  const store = `https://${entries}.example`;
  expect(await readOn(store, names, entries)).toBeGreaterThanOrEqual(pages * chats);
});

test('nobody waits for a host that hangs, and it is tried again with the next sync', async () => {
  const hang = async () => Promise.reject(new ServiceError('ERR_TIMEOUT', 'no answer'));
  const read = (task: () => Promise<unknown>) =>
    inBackgroundLane('https://hanging.example', task).catch(({ code }) => code);
  // A store that has timed out three times in a row is still asked, because connections can break.
  // After the fourth time it isn't.
  for (const _ of [1, 2, 3]) await read(hang);
  expect(await read(async () => 'answer')).toBe('answer');
  for (const _ of [1, 2, 3, 4]) expect(await read(hang)).toBe('ERR_TIMEOUT');
  expect(await read(async () => 'answer')).toBe('ERR_NETWORK');
  forgetSilentHosts();
  expect(await read(async () => 'answer')).toBe('answer');
});
