import { expect, test, vi } from 'vitest';
import { pause } from '@/lib/wait';
import { createFilterHealth } from './waku-filter-health';
import type { WakuNativeModule } from './waku-native';
import { createWakuRelays } from './waku-relays';
import { createWakuSubscriptions } from './waku-subscriptions';

const TOPICS = ['inbox', 'group 1', 'group 2', 'group 3'];

/** Returns subscriptions that the relay has accepted for all topics. */
async function setUp() {
  vi.spyOn(console, 'log').mockReturnValue();
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  const held = new Set<string>();
  const line = { failing: 0 };
  const node = {
    connect: async () => '{}',
    async filterSubscribe(json: string) {
      line.failing -= 1;
      if (line.failing >= 0) return '{"error":"relay did not answer"}';
      held.add(JSON.parse(json).contentTopics[0]);
      return '{"result":{"subscriptions":[{}]}}';
    },
    filterUnsubscribe: vi.fn(async () => '{"error":"stream closed"}'),
  };
  const life = new AbortController();
  const link = { node: node as unknown as WakuNativeModule, signal: life.signal };
  const log = { logCall() {}, logNoise() {} };
  const relays = createWakuRelays(link, { ...log, relaySelector: { reportFailure() {} } });
  await relays.dialAll(['/p2p/relay'], '');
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
 * it works again.
 */
async function breakLine({ requests }: { requests: number }) {
  const { subscriptions, held, line, isAllHeld } = await setUp();
  held.clear();
  line.failing = requests;
  subscriptions.hear('{"type":"filter_health","event":{"healthy":false}}');
  return { subscriptions, held, isAllHeld, isBack: () => line.failing <= 0 };
}

test('a line that comes back in the middle of subscribing brings every topic back', async () => {
  const { isAllHeld } = await breakLine({ requests: 2 });
  await isAllHeld();
});

test('what was lost comes back as soon as somebody knows that the line does', async () => {
  const { subscriptions, held, isAllHeld, isBack } = await breakLine({ requests: TOPICS.length });
  await expect.poll(isBack).toBe(true);
  expect([...held]).toEqual([]);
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
