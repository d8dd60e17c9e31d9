import { expect, onTestFinished, test, vi } from 'vitest';
import { pause } from '@/lib/wait';
import { createFilterHealth } from './waku-filter-health';
import type { WakuNativeModule } from './waku-native';
import { createWakuRelays } from './waku-relays';
import { createWakuSubscriptions } from './waku-subscriptions';

const TOPICS = ['inbox', 'group 1', 'group 2', 'group 3'];

/** Returns subscriptions that the relay has accepted for all topics. */
async function setUp({
  mostAtOnce = TOPICS.length,
  failure = 'relay did not answer',
  addresses = ['/p2p/relay'],
} = {}) {
  vi.spyOn(console, 'log').mockReturnValue();
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  const held = new Set<string>();
  const line = { failing: 0 };
  const node = {
    connect: async () => '{}',
    filterSubscribe: vi.fn(async (json: string) => {
      line.failing -= 1;
      if (line.failing >= 0) return JSON.stringify({ error: failure });
      const { contentTopics } = JSON.parse(json);
      if (contentTopics.length > mostAtOnce) return '{"error":"relay refused (503): too many"}';
      for (const topic of contentTopics) held.add(topic);
      return '{"result":{"subscriptions":[{}]}}';
    }),
    filterUnsubscribe: vi.fn(async () => '{"error":"stream closed"}'),
  };
  const life = new AbortController();
  const link = { node: node as unknown as WakuNativeModule, signal: life.signal };
  const log = { logCall() {}, logNoise() {} };
  const relays = createWakuRelays(link, { ...log, relaySelector: { reportFailure() {} } });
  await relays.dialAll(addresses, '');
  const subscriptions = createWakuSubscriptions(link, {
    ...log,
    ...{ pubsubTopic: '', relays, health: createFilterHealth(log) },
    ...{ isRealtimeNeeded: () => true, notifyRecovered() {} },
  });
  const [leaveFirst] = TOPICS.map((topic) => subscriptions.subscribe(topic, () => {}));
  const isAllHeld = () => expect.poll(() => [...held].toSorted()).toEqual(TOPICS.toSorted());
  await isAllHeld();
  return { subscriptions, held, line, life, node, warn, leaveFirst, isAllHeld };
}

/**
 * Simulates a connection that breaks at once. The given number of attempts to subscribe fail before
 * it works again. Pauses only end when the test lets time pass.
 */
async function breakLine({
  requests,
  ...options
}: { requests: number } & Parameters<typeof setUp>[0]) {
  const { subscriptions, held, line, node, isAllHeld } = await setUp(options);
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  held.clear();
  line.failing = requests;
  node.filterSubscribe.mockClear();
  subscriptions.hear('{"type":"filter_health","event":{"healthy":false}}');
  return { subscriptions, held, node, isAllHeld };
}

test('one request subscribes to all topics, because relays count requests', async () => {
  const { node } = await setUp();
  expect(node.filterSubscribe).toHaveBeenCalledOnce();
});

test('a relay that takes one topic at once gets them one by one', async () => {
  const { held } = await setUp({ mostAtOnce: 1 });
  expect(held.size).toBe(TOPICS.length);
});

test.each([
  { requests: 2 },
  { requests: 6 },
  { requests: 3, failure: 'relay refused (503): too many requests' },
])('a line that fails $requests times brings every topic back', async (fault) => {
  const { held, node } = await breakLine(fault);
  await vi.advanceTimersByTimeAsync(20_000);
  expect([...held]).toEqual(TOPICS);
  expect(node.filterSubscribe).toHaveBeenCalledTimes(fault.requests + 1);
});

test('a relay that takes few topics at once, and one request a second, gets smaller ones', async () => {
  const { held, node } = await breakLine({ requests: 0, mostAtOnce: 2 });
  const answer = node.filterSubscribe.getMockImplementation() as typeof node.filterSubscribe;
  let isBusy = false;
  node.filterSubscribe.mockImplementation(async (json) => {
    if (isBusy) return '{"error":"relay refused (429): too many requests"}';
    isBusy = true;
    setTimeout(() => {
      isBusy = false;
    }, 1000);
    return answer(json);
  });
  await vi.advanceTimersByTimeAsync(20_000);
  expect(held.size).toBe(TOPICS.length);
});

test('a topic that is left and wanted again at once stays', async () => {
  const { subscriptions, node, leaveFirst } = await setUp();
  subscriptions.subscribe('group 4', () => {});
  leaveFirst?.();
  subscriptions.subscribe('inbox', () => {});
  await pause(0);
  expect(node.filterUnsubscribe).not.toHaveBeenCalled();
});

test('a topic that the former relay accepts too late is asked for at the next one', async () => {
  const addresses = ['/p2p/relay', '/p2p/next'];
  const { subscriptions, held, line, node, isAllHeld } = await setUp({ addresses });
  held.clear();
  node.filterSubscribe.mockImplementationOnce(async () => {
    subscriptions.failOver('relay', 'publish');
    line.failing = 1;
    return '{"result":{"subscriptions":[{}]}}';
  });
  subscriptions.subscribe('inbox', () => {});
  await isAllHeld();
});

test('what was lost comes back as soon as somebody knows that the line does', async () => {
  const { subscriptions, node, isAllHeld } = await breakLine({ requests: 4, mostAtOnce: 2 });
  await expect.poll(() => node.filterSubscribe.mock.calls.length).toBe(3);
  await subscriptions.refreshIfLost('network');
  await isAllHeld();
});

test.each([
  { name: 'a relay that keeps a topic is told of', isOver: false, warnings: 1 },
  { name: 'what the end of the connection cuts off is not', isOver: true, warnings: 0 },
])('$name', async ({ isOver, warnings }) => {
  const { life, node, warn, leaveFirst } = await setUp();
  node.filterUnsubscribe.mockImplementation(async () => {
    if (isOver) life.abort();
    return '{"error":"stream closed"}';
  });
  warn.mockClear();
  leaveFirst?.();
  await expect.poll(() => node.filterUnsubscribe.mock.calls.length).toBe(1);
  await pause(0);
  expect(warn).toHaveBeenCalledTimes(warnings);
});
