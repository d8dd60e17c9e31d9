import { expect, test, vi } from 'vitest';
import { createFilterHealth } from './waku-filter-health';
import type { WakuNativeModule } from './waku-native';
import { createWakuRelays } from './waku-relays';
import { createWakuSubscriptions } from './waku-subscriptions';

const TOPICS = ['inbox', 'group 1', 'group 2', 'group 3'];

/** Subscribed to all topics, over a line that then breaks. It comes back after so many requests. */
async function breakLine({ requests }: { requests: number }) {
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockReturnValue();
  const held = new Set<string>();
  let failing = 0;
  const node = {
    connect: async () => '{}',
    async filterSubscribe(json: string) {
      failing -= 1;
      if (failing >= 0) return '{"error":"relay did not answer"}';
      held.add(JSON.parse(json).contentTopics[0]);
      return '{"result":{"subscriptions":[{}]}}';
    },
  } as unknown as WakuNativeModule;
  const link = { node, signal: new AbortController().signal };
  const log = { logCall() {}, logNoise() {} };
  const relays = createWakuRelays(link, { ...log, relaySelector: { reportFailure() {} } });
  await relays.dialAll(['/p2p/relay'], '');
  const subscriptions = createWakuSubscriptions(link, {
    ...log,
    ...{ pubsubTopic: '', relays, health: createFilterHealth(log) },
    ...{ isRealtimeNeeded: () => true, notifyRecovered() {} },
  });
  for (const topic of TOPICS) subscriptions.subscribe(topic, () => {});
  const isAllHeld = () => expect.poll(() => [...held].toSorted()).toEqual(TOPICS.toSorted());
  await isAllHeld();

  held.clear();
  failing = requests;
  subscriptions.hear('{"type":"filter_health","event":{"healthy":false}}');
  return { subscriptions, held, isAllHeld, isBack: () => failing <= 0 };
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
