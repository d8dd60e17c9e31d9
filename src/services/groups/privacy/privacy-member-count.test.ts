import { expect, test, vi } from 'vitest';
import { CodedError } from '@/lib/errors';
import { generateGroupIdentity } from '@/services/crypto';
import { didNamed } from '../../../../test/did-named';
import { createMemberCountRefresh } from './privacy-member-count';

function setUp() {
  const ports = {
    getPrivacyRoster: vi.fn(async () => ({})),
    getGk: vi.fn<() => Promise<ReturnType<typeof generateGroupIdentity> | null>>(async () =>
      generateGroupIdentity(),
    ),
    noteRefusal: vi.fn(),
  };
  const refresh = createMemberCountRefresh(ports);
  return { ...ports, refresh: (maxAgeMs?: number) => refresh(didNamed('me'), 'g', maxAgeMs) };
}

test('the store is asked once at a time, and only if the last answer is too old', async () => {
  const { refresh, getPrivacyRoster } = setUp();
  await Promise.all([refresh(), refresh()]);
  expect(getPrivacyRoster).toHaveBeenCalledOnce();
  await refresh(60_000);
  expect(getPrivacyRoster).toHaveBeenCalledOnce();
  await refresh();
  expect(getPrivacyRoster).toHaveBeenCalledTimes(2);
});

test('only a refusal casts doubt on the membership', async () => {
  const { refresh, getPrivacyRoster, getGk, noteRefusal } = setUp();
  getPrivacyRoster.mockRejectedValueOnce(new Error('offline'));
  await refresh(60_000);
  getGk.mockResolvedValueOnce(null);
  await refresh(60_000);
  expect(getPrivacyRoster).toHaveBeenCalledOnce();
  expect(noteRefusal).not.toHaveBeenCalled();
  getPrivacyRoster.mockRejectedValueOnce(new CodedError('ERR_NOT_MEMBER'));
  await refresh(60_000);
  expect(noteRefusal).toHaveBeenCalledOnce();
});
