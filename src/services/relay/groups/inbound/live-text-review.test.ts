import { expect, test, vi } from 'vitest';
import { serverTimeNow } from '@/core/server-clock';
import { canonicalDid } from '@/lib/did';
import type { ChatMessage, MessageOrder } from '@/services/chat/chat-records';
import { rowId } from '@/services/chat/messages/chat-fixture';
import { findRefused, findStored } from '@/services/relay/groups/outbound/group-store-search';
import { createLiveTextReview } from './live-text-review';

vi.mock('@/services/relay/groups/outbound/group-store-search', () => ({
  findRefused: vi.fn(),
  findStored: vi.fn(),
}));

const [SELF, ANN, BEN] = ['aa', 'a1', 'b2'].map((hex) => canonicalDid(hex.repeat(16)));

/** Ann's group. Its store has kept only the texts in `kept`. */
function setUp({ muteAllUntil = 0, kept = [] as string[], kind = 'group' } = {}) {
  const rowOf = (memberRef = '', role = 'member') => ({ memberRef, role, status: 'active' });
  const textBy = (dev: string, seq: number, author: Partial<ChatMessage>): ChatMessage => {
    const id = rowId(`${dev}:${seq}`);
    const ts = serverTimeNow();
    return { id, text: 'hello', fromMe: false, ts, order: { l: ts, c: 0, dev, seq }, ...author };
  };
  const shown = new Map(
    [
      textBy('ann', 1, { senderDid: ANN }),
      textBy('ben', 1, { senderDid: BEN }),
      textBy('ben', 2, { senderDid: BEN }),
      textBy('ben', 3, { senderDid: BEN, ts: serverTimeNow() - 25 * 3_600_000 }),
      textBy('ben', 4, { system: true }),
      textBy('here', 1, { fromMe: true, status: 'sent' }),
      textBy('there', 1, { fromMe: true, status: 'sent' }),
    ].map((message) => [message.id, message]),
  );
  const isKept = (text: MessageOrder) => kept.includes(`${text.dev}:${text.seq}`);
  vi.mocked(findRefused).mockImplementation(async (_session, _groupId, texts) =>
    texts.filter((text) => !isKept(text)),
  );
  vi.mocked(findStored)
    .mockClear()
    .mockImplementation(async (_session, _groupId, texts) => texts.filter(isKept));
  const aside = new Map<string, ChatMessage>();
  /** Hides a text, or shows it again. */
  function move(id: string, from: Map<string, ChatMessage>, to: Map<string, ChatMessage>): void {
    const text = from.get(id);
    if (text && from.delete(id)) to.set(id, text);
  }
  const members = [rowOf(ANN, 'owner'), rowOf(BEN), rowOf(SELF)];
  const start = () =>
    createLiveTextReview({
      account: { session: () => ({ did: SELF, deviceId: 'here' }), sameAccount: () => true },
      chats: {
        conversationIdForGroup: (groupId: string) => groupId,
        getConversation: () => ({
          id: 'c1',
          groupId: 'walks',
          kind,
          messages: [...shown.values()],
        }),
        setTextAside: (_conversationId: string, id: string) => move(id, shown, aside),
        textsSetAside: async () => [...aside.values()],
        returnTexts: async (_conversationId: string, ids: readonly string[]) => {
          for (const id of ids) move(id, aside, shown);
        },
      },
      groupStore: { getGroupMembers: () => members, getMuteAllUntil: () => muteAllUntil },
    } as never);
  const hear = (seq: number) =>
    void shown.set(rowId(`ben:${seq}`), textBy('ben', seq, { senderDid: BEN }));
  return {
    review: start(),
    start,
    members,
    hear,
    left: () => [...shown.keys()].join(' '),
  };
}

const ALL = 'ann:1 ben:1 ben:2 ben:3 ben:4 here:1 there:1';
const soon = serverTimeNow() + 3_600_000;

test.each([
  { when: 'everybody may speak', left: ALL },
  {
    when: 'all are muted but the owner',
    ...{ muteAllUntil: soon, kept: ['ben:1'], left: 'ann:1 ben:1 ben:3 ben:4 here:1' },
  },
  { when: 'the group is over', isOver: true, kept: ['ann:1'], left: 'ann:1 ben:3 ben:4 here:1' },
  // Texts that the store has refused are hidden, but never those that this phone has sent. In a
  // private group, a reloaded app can't tell them from those of the user's other devices, so these
  // stay too.
  {
    when: 'a private group is over',
    ...{ kind: 'privacy', isOver: true, left: 'ben:3 ben:4 here:1 there:1' },
  },
])('once $when, texts that the store has refused go: $left', async ({ left, isOver, ...group }) => {
  const phone = setUp(group);
  await phone.review('walks', isOver);
  expect(phone.left()).toBe(left);
});

test('what a store doesn’t tell is asked again, also of somebody who was removed', async () => {
  const { review, members, left } = setUp();
  members.splice(1, 1);
  vi.mocked(findRefused).mockRejectedValueOnce(new Error('offline'));
  await expect(review('walks')).rejects.toThrow('offline');
  expect(left()).toBe(ALL);
  await review('walks');
  expect(left()).toBe('ann:1 ben:3 ben:4 here:1 there:1');
});

test('what comes while the store is asked is asked for, too', async () => {
  const { review, hear, left } = setUp({ kept: ['ann:1', 'ben:6'] });
  vi.mocked(findRefused).mockImplementationOnce(async (_session, _groupId, texts) => {
    hear(5);
    hear(6);
    return texts.filter(({ dev }) => dev !== 'ann');
  });
  await review('walks', true);
  expect(left()).toBe('ann:1 ben:3 ben:4 here:1 ben:6');
});

test('what a store may have forgotten by now stays', async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  const { review, hear, left } = setUp();
  vi.setSystemTime(Date.now() + 15 * 24 * 3_600_000);
  hear(5);
  await review('walks', true);
  expect(left()).toBe(ALL);
  vi.useRealTimers();
});

test('a text that the store has after all comes back, and a refused one stays away', async () => {
  const kept = ['ann:1'];
  const { review, start, members, left } = setUp({ kept });
  members.splice(1, 1);
  await review('walks');
  expect(left()).toBe('ann:1 ben:3 ben:4 here:1 there:1');
  kept.push('ben:2');
  await review('walks');
  const after = 'ann:1 ben:3 ben:4 here:1 there:1 ben:2';
  expect(left()).toBe(after);
  await review('walks');
  expect(findStored).toHaveBeenCalledOnce();
  await start()('walks');
  expect(findStored).toHaveBeenCalledTimes(2);
  expect(left()).toBe(after);
});
