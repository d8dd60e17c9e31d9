import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { hexToB64 } from '@/services/store/bytes';
import { type PullReply, pullMessages } from '@/services/store/stored-messages';
import { findRefused } from './group-store-search';

vi.mock('@/services/store/stored-messages', async (original) => ({
  ...(await original<object>()),
  pullMessages: vi.fn(),
}));
vi.mock('@/services/store/store-route', () => ({ resolveStoreForGroup: async () => 'store' }));

const DEVICE = 'Ab'.repeat(16);
const session = { did: `did:zq:${'c3'.repeat(16)}`, deviceId: 'dd'.repeat(16) } as never;
const maxPullIndex = { hlc: '', senderDeviceId: '', senderSeq: '1' };

/** A page of texts whose clocks have the same values as their numbers. */
const page = (seqs: number[], reachedEnd = true): Partial<PullReply> => ({
  messages: seqs.map((seq) => ({
    messageId: { senderDeviceId: hexToB64(DEVICE), senderSeq: `${seq}` },
    hlc: { physicalTime: `${seq}` },
  })),
  ...{ maxPullIndex, reachedEnd },
});

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

interface Case {
  when: string;
  /** The pages that the store returns, one after another, while texts 5 and 6 are searched for. */
  pages: Partial<PullReply>[];
  /** The `seq` of each text on the store's first page, which shows how far back the store goes. */
  kept?: number[];
  refused: number[] | string;
}

test.each<Case>([
  { when: 'both are there, on two pages', pages: [page([5], false), page([6])], refused: [] },
  { when: 'the second one comes late', pages: [page([5]), page([5, 6])], refused: [] },
  {
    when: 'the second one lies behind a newer text',
    pages: [page([5, 7], false), page([8], false), page([6])],
    refused: [],
  },
  { when: 'the second one never comes', pages: [page([5]), page([])], refused: [6] },
  { when: 'the answer is cut', pages: [page([5]), {}], refused: 'half an answer' },
  { when: 'the store has forgotten the group', pages: [], kept: [], refused: [] },
  { when: 'it has forgotten what is older than 6', pages: [page([7])], kept: [7], refused: [] },
])('of two texts, when $when: $refused', async ({ pages, kept = [1, 5], refused }) => {
  const answers = [...pages];
  vi.mocked(pullMessages).mockImplementation(async (_store, { startToPullIndex }) =>
    startToPullIndex ? (answers.shift() ?? page([])) : page(kept),
  );
  const texts = [5, 6].map((seq) => ({ l: seq, c: 0, dev: DEVICE, seq }));
  const found = findRefused(session, 'ab'.repeat(16), texts).then(
    (missing) => missing.map(({ seq }) => seq),
    ({ message }) => message,
  );
  await vi.runAllTimersAsync();
  expect(await found).toEqual(Array.isArray(refused) ? refused : expect.stringContaining(refused));
});
