import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createDeferred } from '@/lib/deferred';
import { CodedError } from '@/lib/errors';
import { aDeviceSession } from '@/services/e2ee/device-session-fixture';
import { findMissing, isStored } from './group-store-search';
import { createRefusedTexts } from './refused-texts';

vi.mock('./group-store-search', () => ({ findMissing: vi.fn(), isStored: vi.fn() }));

beforeEach(() => {
  vi.spyOn(console, 'warn').mockReturnValue();
  vi.useFakeTimers();
});
afterEach(() => void vi.useRealTimers());

/** `kept` are the numbers of the texts that the server has stored. */
function setUp(kept: number[] = []) {
  let current = aDeviceSession();
  const requireVoice = vi.fn(async (_groupId: string) => {});
  vi.mocked(isStored).mockImplementation(async (_session, _groupId, { seq }) => kept.includes(seq));
  vi.mocked(findMissing).mockImplementation(async (_session, _groupId, texts) =>
    texts.filter(({ seq }) => !kept.includes(seq)),
  );
  const publishHeard = createRefusedTexts({
    account: { sameAccount: (session) => session === current },
    requireVoice,
    sealingEpoch: async () => 0,
  });
  const publish = vi.fn(async () => {});
  const outcomeOf = async (seq: number, isRepeated = false) => {
    const order = { l: 1, c: 0, dev: 'phone', seq };
    const sent = publishHeard(current, 'walks', { order, isRepeated, publish });
    return sent.then(
      () => 'sent',
      ({ code, message }) => code ?? message,
    );
  };
  const signOut = () => {
    current = aDeviceSession();
  };
  return { requireVoice, publish, outcomeOf, signOut };
}

test.each([
  { who: 'a member', outcome: 'sent' },
  { who: 'somebody muted', code: 'ERR_GROUP_MUTED', outcome: 'ERR_GROUP_MUTED' },
  { who: 'somebody removed', code: 'ERR_NOT_MEMBER', outcome: 'ERR_NOT_MEMBER' },
  { who: 'a device that was removed', code: 'ERR_GRANT_INVALID', outcome: 'ERR_GRANT_INVALID' },
  { who: 'somebody muted right after it', code: 'ERR_GROUP_MUTED', kept: [1], outcome: 'sent' },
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

test('a text is sent or refused only when the store has answered, and goes out once', async () => {
  const { requireVoice, publish, outcomeOf, signOut } = setUp();
  requireVoice.mockRejectedValue(new CodedError('ERR_NETWORK'));
  const seen = vi.fn();
  void outcomeOf(1).then(seen);
  await vi.advanceTimersByTimeAsync(3_600_000);
  expect(seen).not.toHaveBeenCalled();
  requireVoice.mockRejectedValue(new CodedError('ERR_NOT_MEMBER'));
  await vi.advanceTimersByTimeAsync(20_000);
  expect(seen).toHaveBeenCalledExactlyOnceWith('ERR_NOT_MEMBER');
  expect(publish).toHaveBeenCalledOnce();

  requireVoice.mockRejectedValue(new CodedError('ERR_NETWORK'));
  const left = outcomeOf(2);
  await vi.advanceTimersByTimeAsync(100);
  signOut();
  await vi.advanceTimersByTimeAsync(20_000);
  expect(await left).toBe('group text account changed');
});

test.each([
  { when: 'its store has it', kept: [1], publishes: 0 },
  { when: 'it never got out', publishes: 1 },
  { when: 'nobody can tell', kept: [1], isAway: true, publishes: 1 },
])('a repeated text is published $publishes times when $when', async (given) => {
  const { publish, outcomeOf } = setUp(given.kept);
  if (given.isAway) vi.mocked(isStored).mockReturnValue(new Promise(() => {}));
  const outcome = outcomeOf(1, true);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(await outcome).toBe('sent');
  expect(publish).toHaveBeenCalledTimes(given.publishes);
});
