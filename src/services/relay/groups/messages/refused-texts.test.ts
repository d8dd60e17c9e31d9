import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createDeferred } from '@/lib/deferred';
import { CodedError } from '@/lib/errors';
import { createRefusedTexts } from './refused-texts';

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'warn').mockReturnValue();
});
afterEach(() => {
  vi.useRealTimers();
});

/** The store gets texts a second after they went out, and `kept` are those it takes. */
function setUp(kept: number[] = []) {
  const messages: object[] = [];
  const requireVoice = vi.fn(async (_groupId: string) => {});
  const sentAt = Date.now();
  const failIfRefused = createRefusedTexts({
    chats: {
      conversationIdForGroup: (groupId) => groupId,
      getConversation: () => ({ messages }) as never,
    },
    async pullGroup() {
      if (Date.now() - sentAt < 1000) return;
      messages.push(...kept.map((sentSeq) => ({ sentDev: 'phone', sentSeq })));
    },
    requireVoice,
  });
  const outcomeOf = (seq: number) =>
    failIfRefused('walks', 'phone', seq).then(
      () => 'sent',
      ({ code }) => code,
    );
  return { requireVoice, outcomeOf };
}

test.each([
  { who: 'a member', outcome: 'sent' },
  { who: 'somebody muted', code: 'ERR_GROUP_MUTED', outcome: 'ERR_GROUP_MUTED' },
  { who: 'somebody removed', code: 'ERR_NOT_MEMBER', outcome: 'ERR_NOT_MEMBER' },
  { who: 'somebody muted right after it', code: 'ERR_GROUP_MUTED', kept: [1], outcome: 'sent' },
  { who: 'somebody whom the store fails', code: 'ERR_NETWORK', outcome: 'sent' },
])('the text of $who: $outcome', async ({ code, kept, outcome }) => {
  const { requireVoice, outcomeOf } = setUp(kept);
  if (code) requireVoice.mockRejectedValue(new CodedError(code));
  const result = outcomeOf(1);
  await vi.runAllTimersAsync();
  expect(await result).toBe(outcome);
});

test('texts that leave while the store is asked share one new question', async () => {
  const { requireVoice, outcomeOf } = setUp();
  const first = createDeferred<void>();
  requireVoice.mockReturnValueOnce(first.promise);
  requireVoice.mockRejectedValue(new CodedError('ERR_GROUP_MUTED'));
  const before = outcomeOf(1);
  await vi.advanceTimersByTimeAsync(10);
  const after = [outcomeOf(2), outcomeOf(3)];
  first.resolve();
  await vi.runAllTimersAsync();
  expect(await before).toBe('sent');
  expect(await Promise.all(after)).toEqual(['ERR_GROUP_MUTED', 'ERR_GROUP_MUTED']);
  expect(requireVoice).toHaveBeenCalledTimes(2);
});
