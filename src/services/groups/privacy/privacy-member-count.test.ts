import { expect, test, vi } from 'vitest';
import { CodedError } from '@/lib/errors';
import { generateGroupIdentity } from '@/services/crypto';
import { createPrivacyRoster } from './privacy-member-count';

function setUp() {
  const ports = {
    getPrivacyRoster: vi.fn(async () => ({ count: 3 })),
    getGk: vi.fn<() => Promise<ReturnType<typeof generateGroupIdentity> | null>>(async () =>
      generateGroupIdentity(),
    ),
    noteRefusal: vi.fn(),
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
  expect([roster.snapshot('me', 'g'), roster.snapshot('other', 'g')]).toEqual([3, 1]);
  await refresh();
  expect(redraw).toHaveBeenCalledOnce();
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
