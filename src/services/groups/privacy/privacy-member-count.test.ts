import { expect, test, vi } from 'vitest';
import { CodedError } from '@/lib/errors';
import { generateGroupIdentity } from '@/services/crypto';
import { createPrivacyRoster } from './privacy-member-count';

function setUp(stored = new Map<string, unknown>()) {
  const ports = {
    getPrivacyRoster: vi.fn(async () => ({ count: 3 })),
    getGk: vi.fn<() => Promise<ReturnType<typeof generateGroupIdentity> | null>>(async () =>
      generateGroupIdentity(),
    ),
    noteRefusal: vi.fn(),
    kvGet: async (key: string) => stored.get(key),
    kvSet: async (key: string, value: unknown) => void stored.set(key, value),
  };
  return { ...ports, roster: createPrivacyRoster(ports) };
}

test('counts for each identity, with one request at a time', async () => {
  const { roster, getPrivacyRoster } = setUp();
  const redraw = vi.fn();
  roster.subscribe(redraw);
  const refresh = () => roster.refreshPrivacyMemberCount('me', 'g');
  await Promise.all([refresh(), refresh()]);
  expect(getPrivacyRoster).toHaveBeenCalledOnce();
  expect([roster.snapshot('me', 'g'), roster.snapshot('other', 'g')]).toEqual([3, 0]);
  redraw.mockClear();
  await refresh();
  expect(redraw).not.toHaveBeenCalled();
  await roster.refreshPrivacyMemberCount('me', 'g', 60_000);
  expect(getPrivacyRoster).toHaveBeenCalledTimes(2);
});

test('what is known stays when nobody answers', async () => {
  const { roster, getPrivacyRoster, getGk, noteRefusal } = setUp();
  await roster.refreshPrivacyMemberCount('me', 'g');
  getPrivacyRoster.mockRejectedValueOnce(new Error('offline'));
  await roster.refreshPrivacyMemberCount('me', 'g');
  getGk.mockResolvedValueOnce(null);
  await roster.refreshPrivacyMemberCount('me', 'g');
  expect(getPrivacyRoster).toHaveBeenCalledTimes(2);
  expect(roster.snapshot('me', 'g')).toBe(3);
  expect(noteRefusal).not.toHaveBeenCalled();
  getPrivacyRoster.mockRejectedValueOnce(new CodedError('ERR_NOT_MEMBER'));
  await roster.refreshPrivacyMemberCount('me', 'g');
  expect(noteRefusal).toHaveBeenCalledOnce();
});

test('after a start, the last answer shows until there is another', async () => {
  const stored = new Map<string, unknown>();
  await setUp(stored).roster.refreshPrivacyMemberCount('me', 'g');
  const { roster, getPrivacyRoster } = setUp(stored);
  getPrivacyRoster.mockRejectedValue(new Error('offline'));
  await roster.refreshPrivacyMemberCount('me', 'g');
  await roster.refreshPrivacyMemberCount('me', 'new');
  expect([roster.snapshot('me', 'g'), roster.snapshot('me', 'new')]).toEqual([3, 1]);
});
