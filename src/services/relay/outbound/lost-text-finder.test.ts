import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { message } from '@/services/chat/messages/chat-fixture';
import { aDeviceSession } from '@/services/e2ee/device-session-fixture';
import { hexToB64 } from '@/services/store/bytes';
import { pullMessages } from '@/services/store/stored-messages';
import { createLostTextFinder, isMessageLost } from './lost-text-finder';

vi.mock('@/services/store/stored-messages', async (original) => ({
  ...(await original<object>()),
  pullMessages: vi.fn(),
}));
vi.mock('@/services/store/store-route', () => ({ resolveStoreForGroup: async () => 'store' }));

const session = aDeviceSession();
const { deviceId: dev } = session;
const DAY_MS = 24 * 3_600_000;

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

interface Case {
  when: string;
  /** The numbers of the messages that the store has, at each request. */
  stored: (number[] | 'no answer')[];
  ageMs?: number;
  lost: number[];
}

test.each<Case>([
  { when: 'all are there', stored: [[5, 6, 7]], lost: [] },
  { when: 'one never comes', stored: [[5, 7]], lost: [6] },
  { when: 'one comes a moment later', stored: [[5, 7], [6]], lost: [] },
  { when: 'even what has arrived is missing', stored: [[5]], lost: [] },
  { when: 'the store is away at first', stored: ['no answer', 'no answer', [5, 7]], lost: [6] },
  { when: 'they may have been deleted since', stored: [[7]], ageMs: 2 * DAY_MS, lost: [] },
])('of the texts 5 and 6, when 7 has arrived and $when: $lost', async (row) => {
  const { stored, ageMs = 0, lost } = row;
  vi.spyOn(console, 'warn').mockReturnValue();
  const answers = [...stored];
  vi.mocked(pullMessages).mockImplementation(async () => {
    const answer = (answers.length > 1 ? answers.shift() : answers[0]) ?? [];
    if (answer === 'no answer') throw new Error(answer);
    const messages = answer.map((seq) => ({
      messageId: { senderDeviceId: hexToB64(dev), senderSeq: `${seq}` },
      hlc: { physicalTime: `${Date.now()}` },
    }));
    return { messages, reachedEnd: true };
  });
  const findLost = createLostTextFinder({ session: () => session, sameAccount: () => true });
  const texts = [5, 6].map((seq) => ({ l: Date.now() - ageMs, c: 0, dev, seq }));
  const conversation = { id: 'c', did: session.did, unread: 0, muted: false };
  const order = { l: Date.now(), c: 0, dev, seq: 7 };
  const arrived = message(`${dev}:7`, 7, { order, fromMe: true, status: 'delivered' });
  const found = findLost({ ...conversation, messages: [arrived], hasMore: false }, texts);
  await vi.runAllTimersAsync();
  expect((await found).map(({ seq }) => seq)).toEqual(lost);
});

test('one message after another is looked for without a pause', async () => {
  vi.mocked(pullMessages).mockResolvedValue({ messages: [], reachedEnd: true });
  let lost = 0;
  const lookForAll = async () => {
    for (let seq = 1; seq <= 100; seq += 1) {
      const message = { seq, hlc: { l: Date.now(), c: 0 } };
      if (await isMessageLost(session, session.did, message)) lost += 1;
    }
  };
  void lookForAll();
  await vi.advanceTimersByTimeAsync(1000);
  expect(lost).toBe(100);
});
