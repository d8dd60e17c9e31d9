import { expect, test, vi } from 'vitest';
import { aDeviceSession } from '@/services/e2ee/device-session-fixture';
import { didNamed } from '../../../../../../test/did-named';
import { createFirstKeys } from './first-keys';

test.each([
  { owner: 'is still signed in', isSignedIn: true, questions: 1 },
  { owner: 'uses another identity', isSignedIn: false, questions: 0 },
])(
  'the store is asked whether a newcomer has the key only if the owner $owner',
  async ({ isSignedIn, questions }) => {
    vi.useFakeTimers();
    const isMessageLost = vi.fn(async () => true);
    const account = { sameAccount: () => isSignedIn };
    const firstKeys = createFirstKeys({ account, isMessageLost } as never, async () => {});
    const message = { seq: 1, hlc: { l: 1, c: 0 } };
    const ben = didNamed('ben');
    firstKeys.noteNewcomers('walks', [ben]);
    await firstKeys.noteGiven(aDeviceSession(), 'walks', ben, message);
    await vi.advanceTimersByTimeAsync(10_000);
    expect(isMessageLost).toHaveBeenCalledTimes(questions);
    vi.useRealTimers();
  },
);
