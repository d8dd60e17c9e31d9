import { logFailure } from '@/lib/errors';
import { refreshContactsFromStore } from '@/services/contacts/contacts-sync';
import { requestDeviceCheck } from '@/services/identity/device-removal-watch';
import { authSnapshot, refreshAccountConvPrefs, refreshWalletCreationChain } from '@/state/chats';
import { hydrateMyProfileFromServer } from '@/state/my-profile';
import { refreshAccountPrefs } from '@/state/refresh-account-prefs';

/**
 * Signs out if this device was removed. Otherwise syncs contacts, the profile and settings with the
 * servers, as the app does when it comes to the front. Resolves once all are synced, or one has
 * failed.
 */
export async function wake(): Promise<void> {
  await requestDeviceCheck('foreground');
  const { loggedIn, did } = authSnapshot();
  if (!loggedIn) return;
  await Promise.all([
    refreshContactsFromStore(did),
    hydrateMyProfileFromServer(did),
    refreshWalletCreationChain(),
    refreshAccountConvPrefs(did),
    refreshAccountPrefs(did),
  ]).catch(logFailure('[wake] not up to date:'));
}
