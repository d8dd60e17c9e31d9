import { beforeEach, expect, test, vi } from 'vitest';
import { createSwarmLookup, pickRoutableEndpoint, type SwarmRoute } from './swarm-lookup';

const STORE = { host: 'store.example', http_port: 443 };
const MINUTE = 60_000;
const DAY = 24 * 60 * MINUTE;

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'warn').mockReturnValue();
  return () => void vi.useRealTimers();
});

/** `answers` has the answer of each relay. A relay without one doesn't answer. */
function setUp(answers: Record<string, SwarmRoute | Error | undefined>) {
  const kv = new Map<string, unknown>();
  const asked: string[] = [];
  const abandoned: string[] = [];
  const counters: string[] = [];
  const begun = Date.now();
  const lookup = createSwarmLookup({
    kv: () => ({
      get: async (key) => kv.get(key) ?? null,
      set: async (key, value) => void kv.set(key, value),
      remove: async (key) => void kv.delete(key),
      keysWithPrefix: async (prefix) => [...kv.keys()].filter((key) => key.startsWith(prefix)),
      removeMany: async (keys) => keys.forEach((key) => void kv.delete(key)),
    }),
    getRelayRestUrls: async () => Object.keys(answers),
    askRelay(relay, _query, signal) {
      asked.push(`${relay} at ${Date.now() - begun}`);
      signal.addEventListener('abort', () => abandoned.push(relay));
      const answer = answers[relay];
      if (answer instanceof Error) return Promise.reject(answer);
      if (!answer) return new Promise(() => {});
      return Promise.resolve(answer);
    },
    serverTimeNow: Date.now,
    bumpSync: (counter) => counters.push(counter),
  });
  const find = () => lookup.swarmLookup('receiver', 'ab', { requireRoutableEndpoint: true });
  return { ...lookup, find, kv, asked, abandoned, counters };
}

test('the first endpoint that other machines can reach', () => {
  const own = [' LocalHost ', '127.0.0.2', '[::1]', ''].map((host) => ({ host, http_port: 80 }));
  const closed = { host: 'store.example', http_port: 0 };
  expect(pickRoutableEndpoint([...own, closed, STORE])).toBe(STORE);
  expect(pickRoutableEndpoint(own)).toBeUndefined();
  expect(pickRoutableEndpoint()).toBeUndefined();
});

test('while a relay is silent the next one is asked, until one answers', async () => {
  const { find, asked, abandoned } = setUp({
    a: undefined,
    b: undefined,
    c: { endpoints: [STORE] },
    d: undefined,
  });
  const [first, second] = [find(), find()];
  await vi.advanceTimersByTimeAsync(1000);
  expect(await first).toEqual({ endpoints: [STORE] });
  expect(await second).toBe(await first);
  expect(asked).toEqual(['a at 0', 'b at 250', 'c at 500']);
  expect(abandoned).toEqual(expect.arrayContaining(['a', 'b']));
});

const useless = { endpoints: [{ host: 'localhost', http_port: 80 }] };

test.each([
  {
    name: 'a useful answer',
    relays: [useless, new Error('down'), { endpoints: [STORE] }],
    get: STORE,
  },
  { name: 'else a useless one', relays: [useless, new Error('down')], get: useless.endpoints[0] },
  { name: 'else the last error', relays: [new Error('down'), new Error('gone')], fail: 'gone' },
  { name: 'and without relays', relays: [], fail: 'relay 全部不可达' },
])('$name', async ({ relays, get, fail }) => {
  const { find, kv } = setUp(Object.fromEntries(relays.entries()));
  if (fail) await expect(find()).rejects.toThrow(fail);
  else expect((await find()).endpoints).toEqual([get]);
  expect(kv.size).toBe(get === STORE ? 1 : 0);
});

test.each([
  { says: 5, keptMs: 30_000 },
  { says: 120, keptMs: 120_000 },
  { says: 3600, keptMs: 300_000 },
  { says: 0, keptMs: 60_000 },
  { says: undefined, keptMs: 60_000 },
])('$says seconds are kept for $keptMs ms', async ({ says, keptMs }) => {
  const { find, asked } = setUp({ a: { endpoints: [STORE], ttl_seconds: says } });
  await find();
  vi.setSystemTime(Date.now() + keptMs - 1);
  await find();
  expect(asked).toHaveLength(1);
  vi.setSystemTime(Date.now() + 1);
  await find();
  await vi.advanceTimersByTimeAsync(0);
  expect(asked).toHaveLength(2);
});

test('relays that name no store are left alone for half a minute', async () => {
  const { find, asked } = setUp({ a: useless });
  for (const _ of [1, 2]) expect(await find()).toEqual(useless);
  expect(asked).toHaveLength(1);
  vi.setSystemTime(Date.now() + 30_000);
  await find();
  expect(asked).toHaveLength(2);
});

test('what an earlier start has stored does for a week, while a new answer is fetched', async () => {
  const earlier = { endpoints: [{ host: 'old.example', http_port: 80 }] };
  const store = (kv: Map<string, unknown>, age: number) =>
    kv.set('swarm.route.v1.receiver|0xab|1', {
      resp: earlier,
      at: Date.now() - age,
      ttlMs: MINUTE,
    });

  const recent = setUp({ a: undefined });
  store(recent.kv, 3 * MINUTE);
  expect([await recent.find(), await recent.find()]).toEqual([earlier, earlier]);
  expect(recent.asked).toHaveLength(1);
  expect(recent.counters).toEqual(['swarmDiskSwr', 'swarmHit']);

  const old = setUp({ a: { endpoints: [STORE] } });
  store(old.kv, 8 * DAY);
  expect(await old.find()).toEqual({ endpoints: [STORE] });
});

test('old routes of a whole list are renewed one by one, and leave the relays to whoever waits', async () => {
  const { swarmLookup, kv, asked } = setUp({ a: undefined });
  const people = ['01', '02', '03'];
  for (const who of people) {
    const stored = { resp: { endpoints: [STORE] }, at: Date.now() - 3 * MINUTE, ttlMs: MINUTE };
    kv.set(`swarm.route.v1.receiver|0x${who}|0`, stored);
  }
  await Promise.all(people.map((who) => swarmLookup('receiver', who)));
  expect(asked).toHaveLength(1);
  void swarmLookup('receiver', '04').catch(() => {});
  await vi.advanceTimersByTimeAsync(0);
  expect(asked).toHaveLength(2);
});

test('a route can be taken back, and those to backups are never stored', async () => {
  const { find, swarmLookup, invalidateSwarmCache, kv, asked } = setUp({
    a: { endpoints: [STORE] },
  });
  await find();
  await invalidateSwarmCache('receiver', '0xab');
  expect(kv.size).toBe(0);
  await find();
  expect(asked).toHaveLength(2);
  await swarmLookup('backup', 'cd');
  expect(kv.size).toBe(1);
});
