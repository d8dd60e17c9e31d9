import { logFailure } from '@/lib/errors';
import { refreshContactsFromStore } from '@/services/contacts/contacts-sync';
import { requestDeviceCheck } from '@/services/identity/device-removal-watch';
import { refreshAccountPrefs } from '@/state/account-prefs';
import { authSnapshot, refreshAccountConvPrefs, refreshWalletCreationChain } from '@/state/chats';
import { hydrateMyProfileFromServer } from '@/state/my-profile';

/**
 * The app comes to the front. As the account runtime then, but to the end: afterwards the servers
 * have what was changed here, and this phone what was changed elsewhere.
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
