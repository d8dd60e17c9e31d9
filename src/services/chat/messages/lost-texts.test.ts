import { expect, test, vi } from 'vitest';
import type { ChatMessage, Conversation, MessageOrder } from '@/services/chat/chat-records';
import { chat, holding, message, OWN_DEVICE } from './chat-fixture';
import { createLostTexts, type LostTextFinder } from './lost-texts';
import type { createTextDelivery } from './text-delivery';

type Publish = ReturnType<typeof createTextDelivery>['publish'];

const own = (seq: number, rest: Partial<ChatMessage> = {}) =>
  message(`${OWN_DEVICE}:${seq}`, Date.now() + seq, {
    ...{ fromMe: true, status: 'sent', sentSeq: seq, sentDev: OWN_DEVICE },
    order: { l: seq, c: 0, dev: OWN_DEVICE, seq },
    ...rest,
  });

function setUp(messages: ChatMessage[], lost: number[], kind: Partial<Conversation> = {}) {
  const state = holding(chat({ messages, ...kind }));
  const find = vi.fn<LostTextFinder>(async (_conversation, texts) =>
    texts.filter(({ seq }) => lost.includes(seq)),
  );
  const confirmation = { seq: 1, deviceHex: OWN_DEVICE };
  const publish = vi.fn<Publish>(async ({ id: rowId }) => ({ rowId, confirmation }));
  const { repairLost, isStored } = createLostTexts(state, {
    writeMessage: vi.fn(),
    ...{ finder: () => find, publish, loadOlderMessages: async () => {} },
  });
  const seqsOf = (texts: readonly MessageOrder[]) => texts.map(({ seq }) => seq);
  return {
    ...{ state, find, publish },
    repair: () => repairLost(state.conversations[0] ?? chat()),
    lookedFor: () => find.mock.calls.map(([, texts]) => seqsOf(texts)),
    stored: () => messages.filter(isStored).map(({ sentSeq }) => sentSeq),
  };
}

test('a lost text is sent again as it stands now, less and less often, unless it was deleted', async () => {
  vi.useFakeTimers();
  const messages = [own(1), own(2), own(3, { status: 'delivered' })];
  const [lost, deleted] = messages;
  const { state, find, publish, repair } = setUp(messages, [1, 2]);
  find.mockImplementationOnce(async (_conversation, texts) => {
    state.replace('c1', (conversation) => ({
      ...conversation,
      messages: conversation.messages
        .filter(({ id }) => id !== deleted?.id)
        .map((entry) => (entry.id === lost?.id ? { ...entry, text: 'edited' } : entry)),
    }));
    return texts;
  });

  vi.spyOn(console, 'warn').mockReturnValue();
  publish.mockRejectedValueOnce(new Error('offline'));
  for (const _ of [1, 2, 3, 4]) await repair();
  expect(publish).toHaveBeenCalledTimes(2);
  expect(publish).toHaveBeenLastCalledWith(
    expect.objectContaining({ id: lost?.id, text: 'edited' }),
  );
  for (let second = 0; second < 3600; second += 1) {
    vi.advanceTimersByTime(1000);
    await repair();
  }
  vi.useRealTimers();
  expect(publish.mock.calls.length).toBeGreaterThan(5);
  expect(find.mock.calls.length).toBeLessThan(15);
});

test('a new receipt after lost texts were sent again shows at once which have arrived', async () => {
  const lost = [1, 2];
  const messages = [own(1), own(2), own(3, { status: 'delivered' })];
  const { state, publish, repair, stored } = setUp(messages, lost);
  await repair();
  lost.shift();
  state.replace('c1', (conversation) => ({
    ...conversation,
    messages: conversation.messages.map((each) => ({ ...each, covered: 'delivered' })),
  }));
  await repair();
  expect(stored()).toEqual([1]);
  expect(publish).toHaveBeenCalledTimes(2);
});

test('texts are looked for once, and only if nobody has confirmed them for some time', async () => {
  vi.useFakeTimers();
  const isOld = { ts: Date.now() - 2 * 24 * 3_600_000 };
  const messages = [
    own(1, { ...isOld, lookedFor: true }),
    own(2, { ...isOld, covered: 'read' }),
    own(3),
    own(4, { status: 'read' }),
    own(5, { status: 'failed' }),
    own(6),
  ];
  const { repair, lookedFor, stored } = setUp(messages, []);
  for (const _ of [1, 2]) await repair();
  expect(stored()).toEqual([2, 3]);
  vi.advanceTimersByTime(11_000);
  for (const _ of [1, 2]) await repair();
  vi.useRealTimers();
  expect(lookedFor()).toEqual([[2, 3], [6]]);
});

test.each([
  { when: 'has', lost: [] },
  { when: 'lacks', lost: [3] },
])('a direct text from days ago is looked for once if the store $when it', async ({ lost }) => {
  const daysAgo = (days: number) => ({ ts: Date.now() - days * 24 * 3_600_000 });
  const messages = [own(1, daysAgo(15)), own(2, { status: 'read' }), own(3, daysAgo(13))];
  const first = setUp(messages, lost);
  await first.repair();
  expect(first.lookedFor()).toEqual([[3]]);
  expect(first.publish).toHaveBeenCalledTimes(lost.length);
  const restarted = setUp(
    first.state.conversations.flatMap((each) => each.messages),
    lost,
  );
  const group = setUp(messages, lost, { groupId: 'g1' });
  for (const { repair, lookedFor } of [restarted, group]) {
    await repair();
    expect(lookedFor()).toEqual([]);
  }
});

test('a store that has never shown a device its own messages is not taken for one that lost them', async () => {
  const isOlder = { ts: Date.now() - 60_000 };
  const { repair, lookedFor } = setUp(
    [own(1, isOlder), own(2, { status: 'read', order: { l: 2, c: 0, dev: 'the tablet', seq: 2 } })],
    [1],
  );
  await repair();
  expect(lookedFor()).toEqual([]);
});
