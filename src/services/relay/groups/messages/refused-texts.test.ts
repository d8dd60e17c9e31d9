import { beforeEach, expect, test, vi } from 'vitest';
import { createDeferred } from '@/lib/deferred';
import { CodedError } from '@/lib/errors';
import { createRefusedTexts } from './refused-texts';

beforeEach(() => void vi.spyOn(console, 'warn').mockReturnValue());

/** `kept` are the texts that the store has. */
function setUp(kept: number[] = []) {
  const requireVoice = vi.fn(async (_groupId: string) => {});
  const failIfRefused = createRefusedTexts({
    requireVoice,
    findMissing: async (_groupId, texts) => texts.filter(({ seq }) => !kept.includes(seq)),
  });
  const outcomeOf = (seq: number) =>
    failIfRefused('walks', { l: 1, c: 0, dev: 'phone', seq }).then(
      () => 'sent',
      ({ code }) => code,
    );
  return { requireVoice, outcomeOf };
}

test.each([
  { who: 'a member', outcome: 'sent' },
  { who: 'somebody muted', code: 'ERR_GROUP_MUTED', outcome: 'ERR_GROUP_MUTED' },
  { who: 'somebody removed', code: 'ERR_NOT_MEMBER', outcome: 'ERR_NOT_MEMBER' },
  { who: 'a device that was removed', code: 'ERR_GRANT_INVALID', outcome: 'ERR_GRANT_INVALID' },
  { who: 'somebody muted right after it', code: 'ERR_GROUP_MUTED', kept: [1], outcome: 'sent' },
  { who: 'somebody whom the store fails', code: 'ERR_NETWORK', outcome: 'sent' },
])('the text of $who: $outcome', async ({ code, kept, outcome }) => {
  const { requireVoice, outcomeOf } = setUp(kept);
  if (code) requireVoice.mockRejectedValue(new CodedError(code));
  expect(await outcomeOf(1)).toBe(outcome);
});

test('texts that leave while the store is asked share one new question', async () => {
  const { requireVoice, outcomeOf } = setUp();
  const first = createDeferred<void>();
  requireVoice.mockReturnValueOnce(first.promise);
  requireVoice.mockRejectedValue(new CodedError('ERR_GROUP_MUTED'));
  const before = outcomeOf(1);
  await vi.waitFor(() => expect(requireVoice).toHaveBeenCalledOnce());
  const after = [outcomeOf(2), outcomeOf(3)];
  first.resolve();
  expect(await before).toBe('sent');
  expect(await Promise.all(after)).toEqual(['ERR_GROUP_MUTED', 'ERR_GROUP_MUTED']);
  expect(requireVoice).toHaveBeenCalledTimes(2);
});
