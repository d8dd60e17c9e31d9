import { expect, test, vi } from 'vitest';
import { serverTimeNow } from '@/core/server-clock';
import { publishGroupReadReceipt } from '@/services/groups/wire/group-transport';
import { aSigner, aTopic, GROUP, stampOf } from '@/services/groups/wire/group-wire-fixture';
import { encodeMessage } from '@/services/wire/relay-codec';
import { createGroupTopics } from './group-topics';

const ann = aSigner('a1');

/** Sets up a phone that listens to one group. */
function setUp() {
  vi.spyOn(console, 'log').mockReturnValue();
  const [takeLive, askStore] = [vi.fn(async () => 'taken'), vi.fn(async () => {})];
  let publish = (_payload: Uint8Array): void => {};
  const transport = {
    subscribe(_topic: string, listener: typeof publish) {
      publish = listener;
      return () => {};
    },
  };
  const { refreshGroupSubs } = createGroupTopics({
    account: {
      ...{ session: () => ({}), deps: () => ({}), transport: () => transport },
      ...{ isConnected: () => true, waitForBlockList: async () => true },
      visibleFromReady: async () => {},
    },
    chatStore: { waitForLocalAccountData: async () => true },
    groupStore: { getMyGroupIds: () => [GROUP] },
    normal: { takeLive },
    askStore,
  } as never);
  refreshGroupSubs();
  return { takeLive, askStore, publish };
}

test('what was published long ago is left to the store, or anybody could bring it back', async () => {
  const { takeLive, askStore, publish } = setUp();
  const topic = aTopic();
  for (const [age, asked] of [
    [0, 0],
    [3_600_000, 1],
  ] as const) {
    const hlc = { l: serverTimeNow() - age, c: 0 };
    const sending = { transport: topic.transport, signer: ann.signer, groupId: GROUP };
    const marks = [{ deviceHex: 'dd'.repeat(16), seq: 5 }];
    await publishGroupReadReceipt({ ...sending, ...stampOf(1), hlc }, 0, marks);
    publish(encodeMessage(topic.last()));
    await vi.waitFor(() => expect(askStore).toHaveBeenCalledTimes(asked));
    await vi.waitFor(() => expect(takeLive).toHaveBeenCalledOnce());
  }
});
