import { logFailure } from '@/lib/errors';
import { refreshContactsFromStore } from '@/services/contacts/contacts-sync';
import { requestDeviceCheck } from '@/services/identity/device-removal-watch';
import { authSnapshot, refreshAccountConvPrefs, refreshWalletCreationChain } from '@/state/chats';
import { hydrateMyProfileFromServer } from '@/state/my-profile';
import { refreshAccountPrefs } from '@/state/refresh-account-prefs';

/**
 * Brings this phone up to date, as the app does when it comes to the front. Resolves once the
 * servers have this phone's changes, and this phone has those of other devices, or once that has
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
