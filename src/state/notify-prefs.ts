import { useSyncExternalStore } from 'react';
import { NOBODY } from '@/lib/received-values';
import { syncPreferredLocalization } from '@/platform/localization';
import * as settings from '@/services/account/account-settings';
import { notifyAccountPrefs } from '@/services/account/pref-notice';
import type { RingPrefs } from '@/services/call/device-store/call-store-types';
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
  kvGet,
  kvSet,
  tellPhone: (isOwnChange) => syncPreferredLocalization(null, isOwnChange),
});

export const useNotifyPrefs = () => useSyncExternalStore(subscribeNotifyPrefs, notifyPrefs);

export const useNotifyPrefsLoaded = () =>
  useSyncExternalStore(subscribeNotifyPrefs, areNotifyPrefsLoaded);

const ownPrefs = () => loadCachedNotifyPrefs(identityContext.currentIdentity() ?? NOBODY);

/** Whether notifications must not show names. */
export const hidesNames = async (): Promise<boolean> => (await ownPrefs()).preview === 'hidden';

/** Whether calls may ring and vibrate. */
export async function ringPrefs(): Promise<RingPrefs> {
  const prefs = await ownPrefs();
  const { soundOn: sound, vibrateOn: vibrate } = prefs;
  return { rings: shouldNotify(prefs, 'call'), sound, vibrate };
}
