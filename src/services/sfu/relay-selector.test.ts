import { expect, test, vi } from 'vitest';
import { CodedError } from '@/lib/errors';
import { createRelaySelection, DEPRIORITIZE_MS, PROBE_TTL_MS } from './relay-selector';
import { parseStat, scoreRelay } from './relay-stat';

const NOW = 1_700_000_000_000;
const relay = (peerId: string) => ({
  peerId,
  rest: `https://${peerId}.example/`,
  wakuMultiaddrs: [],
  region: 'eu',
});
const [A, B, C] = [relay('a'), relay('b'), relay('c')] as const;
const RELAYS = [C, B, A];

/** Relays that answer at once. Their load gives these scores: a 100, b 110, c 130. */
function setUp(answers: Record<string, object | Error> = {}) {
  let now = NOW;
  const loads: Record<string, number> = { a: 0, b: 0.1, c: 0.3 };
  const httpGetJson = vi.fn(async (baseUrl: string, _path: string) => {
    const peerId = new URL(baseUrl).hostname.split('.')[0] ?? '';
    const answer = answers[peerId];
    if (answer instanceof Error) throw answer;
    return { peerId, sampledAt: NOW, cpu: loads[peerId], accepting: true, ...answer };
  });
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  const { relaySelector, ...bound } = createRelaySelection({
    getRelays: async () => RELAYS,
    httpGetJson,
    now: () => now,
    stopwatch: () => 0,
  });
  const pass = (ms: number) => {
    now += ms;
  };
  return { ...relaySelector, ...bound, httpGetJson, warn, pass };
}

const order = (relays: readonly { peerId: string }[]) =>
  relays.map(({ peerId }) => peerId).join('');

test('measures in the background, once in ten minutes, and then knows the best', async () => {
  const relays = setUp();
  expect(await relays.getRelayRestUrlsRanked()).toEqual(
    RELAYS.map(({ rest }) => rest.slice(0, -1)),
  );
  expect(relays.preferredPeerId(RELAYS)).toBe('');

  relays.prewarmRelays();
  relays.prewarmRelays();
  await vi.waitFor(() => expect(relays.isFresh()).toBe(true));
  await relays.prewarm(RELAYS);
  expect(relays.httpGetJson).toHaveBeenCalledTimes(3);
  expect(order(relays.orderByScore(RELAYS))).toBe('abc');
  expect((await relays.getRelayRestUrlsRanked())[0]).toBe('https://a.example');

  relays.pass(PROBE_TTL_MS);
  expect(order(relays.orderByScore(RELAYS))).toBe('cba');
});

test('shares its choice among the best, and stays where it is', async () => {
  const { prewarm, preferredPeerId } = setUp();
  await prewarm(RELAYS);
  const chosen = [0, 0.5, 0.99].map((share) => preferredPeerId(RELAYS, { rng: () => share }));
  expect(chosen.sort()).toEqual(['a', 'a', 'b'].sort());
  expect(preferredPeerId(RELAYS, { currentPeerId: 'c' })).toBe('c');
  expect(preferredPeerId([C], { currentPeerId: 'a' })).toBe('c');
});

test('a relay that failed comes last for five minutes', async () => {
  const { prewarm, reportFailure, orderByScore, preferredPeerId, pass } = setUp();
  await prewarm(RELAYS);
  reportFailure('a');
  reportFailure('');
  expect(order(orderByScore(RELAYS))).toBe('bca');
  expect(preferredPeerId([A], { currentPeerId: 'x' })).toBe('x');
  pass(DEPRIORITIZE_MS);
  expect(order(orderByScore(RELAYS))).toBe('abc');
});

test.each<[string, object | Error, string]>([
  ['fails', new CodedError('ERR_TIMEOUT', 'late'), '探测失败(ERR_TIMEOUT),跳过该候选'],
  ['answers nonsense', { peerId: 7 }, '响应解析失败'],
  ['answers for another', { peerId: 'b' }, 'peerId 不匹配'],
  ['answers of long ago', { sampledAt: NOW - 30_001 }, '快照陈旧'],
])('leaves out a relay that %s', async (_name, answer, warning) => {
  const { probeAll, orderByScore, warn } = setUp({ a: answer, b: { sampledAt: NOW - 30_000 } });
  expect(await probeAll(RELAYS)).toHaveLength(2);
  expect(order(orderByScore(RELAYS))).toBe('bca');
  expect(warn.mock.lastCall?.[0]).toContain(warning);
});

test('the last good measurement outlasts a bad one, but not another network', async () => {
  const answers: Record<string, Error> = {};
  const { probeAll, orderByScore, invalidate, isFresh, snapshot } = setUp(answers);
  await probeAll(RELAYS);
  for (const peerId of ['a', 'b', 'c']) answers[peerId] = new Error('offline');
  expect(await probeAll(RELAYS)).toEqual([]);
  expect(order(orderByScore(RELAYS))).toBe('abc');

  for (const peerId of ['a', 'b', 'c']) delete answers[peerId];
  const measuring = probeAll(RELAYS);
  invalidate();
  await measuring;
  expect(isFresh()).toBe(false);
  expect(snapshot()).toEqual([]);
});

test.each([
  ['nothing of its load', {}, undefined, 210],
  ['a load beyond all bounds', { cpu: 7, clients: 9, maxClients: 3 }, undefined, 210],
  ['half a load', { cpu: 0.5, clients: 1, maxClients: 2 }, 'eu', 110],
  ['to be far away', { cpu: 0, clients: 0, maxClients: 2, region: 'us' }, 'eu', 90],
])('scores a relay that tells %s', (_name, told, preferRegion, score) => {
  const stat = parseStat({ peerId: 'a', sampledAt: NOW, ...told });
  expect(stat && scoreRelay({ rttMs: 10, stat, record: A }, preferRegion)).toBe(score);
});
