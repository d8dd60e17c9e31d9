import { beforeEach, expect, test, vi } from 'vitest';
import { createControlPrewarmer } from './control-prewarm';
import { createNetworkPrewarmer } from './network-prewarm';
import { apiUrlFromWs, normalizeWsUrl } from './ws-url';

let now = 0;
const nowMonotonic = () => now;

beforeEach(() => {
  now = 0;
  vi.spyOn(console, 'warn').mockReturnValue();
});

test.each([
  ['wss://a/rtc//', 'wss://a', 'https://a/sfu/v1'],
  ['wss://a///', 'wss://a', 'https://a/sfu/v1'],
  ['ws://a/x/rtc/rtc', 'ws://a/x/rtc', 'http://a/x/rtc/sfu/v1'],
])('%s is %s, and answers requests at %s', (url, normal, apiUrl) => {
  expect(normalizeWsUrl(url)).toBe(normal);
  expect(apiUrlFromWs(url)).toBe(apiUrl);
});

test('a server is greeted once, until that was long ago or the network is another', async () => {
  const fetch = vi.fn(async (_url: RequestInfo | URL, _init?: RequestInit) => Response.error());
  const { warm, invalidate } = createNetworkPrewarmer({ fetch, nowMonotonic });
  await Promise.all([warm('wss://a/rtc'), warm('wss://a')]);
  now = 29_999;
  await warm('wss://a');
  const withoutCookies = expect.objectContaining({ credentials: 'omit' });
  expect(fetch.mock.calls).toEqual([['https://a/', withoutCookies]]);
  now = 30_001;
  await warm('wss://a');
  invalidate();
  await warm('wss://a');
  expect(fetch).toHaveBeenCalledTimes(3);

  for (const address of ['ws://a', 'wss://a?b', 'nowhere']) await warm(address);
  expect(fetch).toHaveBeenCalledTimes(3);
});

test('the ninth server takes the place of the first, which is given up', async () => {
  const signals: (AbortSignal | null | undefined)[] = [];
  const fetch = (_url: RequestInfo | URL, init?: RequestInit) =>
    new Promise<Response>((_, reject) => {
      signals.push(init?.signal);
      init?.signal?.addEventListener('abort', () => reject(new Error('aborted')));
    });
  const { warm, invalidate } = createNetworkPrewarmer({ fetch, nowMonotonic });
  const greetings = Array.from({ length: 9 }, (_, place) => warm(`wss://sfu${place}`));
  await greetings[0];
  expect(signals.map((signal) => signal?.aborted)).toEqual([true, ...Array(8).fill(false)]);
  invalidate();
  await Promise.all(greetings);
});

test('the control channel is opened and closed, and one that fails is tried again', async () => {
  const sockets: { url: string; onopen?(): void; onerror?(): void; close(): void }[] = [];
  const { warm } = createControlPrewarmer({
    openSocket(url) {
      const socket = { url, close: vi.fn() };
      sockets.push(socket);
      return socket as unknown as WebSocket;
    },
    nowMonotonic,
  });
  const first = warm('https://a/sfu/v1');
  sockets[0]?.onerror?.();
  await first;
  const second = warm('https://a/sfu/v1');
  sockets[1]?.onopen?.();
  await second;
  await warm('https://a/sfu/v1');
  await warm('https://a/other');
  expect(sockets).toHaveLength(2);
  expect(sockets[1]?.url).toMatch(/^wss:\/\/a\/sfu\/v1\/meeting\/[\w-]{22}$/);
  expect(sockets[1]?.close).toHaveBeenCalled();
});
