import { expect, test, vi } from 'vitest';
import { createSocialRestore } from './create-social-restore';

test('a part that fails holds up nothing, and a switch of the identity ends the restore', async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  let current = 'me';
  const ports = {
    restoreContactsFromStore: vi.fn().mockRejectedValue(new Error('offline')),
    hydrateMyProfileFromServer: vi.fn(async () => {}),
    hydratePrivacyPrefs: vi.fn(async () => {}),
  };
  const { restoreSocialFromStore } = createSocialRestore(ports);
  const options = {
    isCurrentAccount: async () => current === 'me',
    blockedSnapshot: Promise.resolve([]),
  };
  await restoreSocialFromStore('me', options);
  expect(ports.hydratePrivacyPrefs.mock.calls).toEqual([['me']]);

  ports.hydrateMyProfileFromServer.mockImplementation(async () => {
    current = 'other';
  });
  await restoreSocialFromStore('me', options);
  expect(ports.hydratePrivacyPrefs).toHaveBeenCalledOnce();
});
