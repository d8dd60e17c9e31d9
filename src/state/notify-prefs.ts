import { useSyncExternalStore } from 'react';
import { syncPreferredLocalization } from '@/platform/localization';
import * as settings from '@/services/account/account-settings';
import { notifyAccountPrefs } from '@/services/account/conv-prefs/pref-notice';
import type { RingPrefs } from '@/services/call/store/call-store-types';
import { createNotifyPrefs } from '@/services/push/create-notify-prefs';
import { shouldNotify } from '@/services/push/notify-rules';
import { identityContext } from './identity-context';
import { kvGet, kvSet } from './persist';

export const {
  hydrateNotifyPrefs,
  refreshNotifyPrefs,
  updateNotifyPrefs,
  loadCachedNotifyPrefs,
  notifyPrefs,
  areNotifyPrefsLoaded,
  subscribeNotifyPrefs,
} = createNotifyPrefs({
  settings,
  identity: identityContext,
  notifyAccountPrefs,
  kvGet: (key) => kvGet(key),
  kvSet: (key, value) => kvSet(key, value),
  tellPhone: (isOwnChange) => syncPreferredLocalization(null, isOwnChange),
});

export const useNotifyPrefs = () => useSyncExternalStore(subscribeNotifyPrefs, notifyPrefs);

export const useNotifyPrefsLoaded = () =>
  useSyncExternalStore(subscribeNotifyPrefs, areNotifyPrefsLoaded);

/** How calls may make themselves heard to whoever is signed in. */
export async function ringPrefs(): Promise<RingPrefs> {
  const prefs = await loadCachedNotifyPrefs(identityContext.currentIdentity() ?? '');
  const { soundOn: sound, vibrateOn: vibrate } = prefs;
  return { rings: shouldNotify(prefs, 'call'), sound, vibrate };
}
