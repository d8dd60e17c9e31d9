import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { hexToB64 } from '@/services/store/bytes';
import { type PullReply, pullMessages } from '@/services/store/stored-messages';
import { findRefused } from './find-refused';

vi.mock('@/services/store/stored-messages', async (original) => ({
  ...(await original<object>()),
  pullMessages: vi.fn(),
}));
vi.mock('@/services/store/store-route', () => ({ resolveStoreForGroup: async () => 'store' }));

const DEVICE = 'Ab'.repeat(16);
const session = { did: `did:zq:${'c3'.repeat(16)}`, deviceId: 'dd'.repeat(16) } as never;
const maxPullIndex = { hlc: '', senderDeviceId: '', senderSeq: '1' };

const page = (seqs: number[], reachedEnd = true): Partial<PullReply> => ({
  messages: seqs.map((seq) => ({
    messageId: { senderDeviceId: hexToB64(DEVICE), senderSeq: `${seq}` },
  })),
  ...{ maxPullIndex, reachedEnd },
});

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test.each<{ when: string; pages: Partial<PullReply>[]; refused: number[] | string }>([
  { when: 'both are there, on two pages', pages: [page([1], false), page([2])], refused: [] },
  { when: 'the second one comes late', pages: [page([1]), page([1, 2])], refused: [] },
  { when: 'the second one never comes', pages: [page([1]), page([])], refused: [2] },
  { when: 'the answer is cut', pages: [page([1]), {}], refused: 'half an answer' },
])('of two texts, when $when: $refused', async ({ pages, refused }) => {
  const answers = [...pages];
  vi.mocked(pullMessages).mockImplementation(async () => answers.shift() ?? page([]));
  const texts = [1, 2].map((seq) => ({ l: seq, c: 0, dev: DEVICE, seq }));
  const found = findRefused(session, 'ab'.repeat(16), texts).then(
    (missing) => missing.map(({ seq }) => seq),
    ({ message }) => message,
  );
  await vi.runAllTimersAsync();
  expect(await found).toEqual(Array.isArray(refused) ? refused : expect.stringContaining(refused));
});
