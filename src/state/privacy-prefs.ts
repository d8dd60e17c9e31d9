import { useSyncExternalStore } from 'react';
import { notifyAccountPrefs } from '@/services/account/pref-notice';
import { createPrivacyPreferences } from '@/services/account/privacy-preferences';
import { getPrivacyPrefs, putPrivacyPrefs } from '@/services/account/privacy-requests';

export const {
  hydratePrivacyPrefs,
  refreshPrivacyPrefs,
  privacyPrefsLoadedFor,
  privacyPrefsSettledFor,
  getPrivacyPrefsSnapshot,
  privacyPrefsOf,
  updatePrivacyPrefs,
  subscribePrivacyPrefs,
  privacyPrefsLoaded,
} = createPrivacyPreferences({ getPrivacyPrefs, putPrivacyPrefs, notifyAccountPrefs });

/** Gives the default settings until the stored ones are loaded. */
export function usePrivacyPrefs() {
  const prefs = useSyncExternalStore(subscribePrivacyPrefs, getPrivacyPrefsSnapshot);
  const loaded = useSyncExternalStore(subscribePrivacyPrefs, privacyPrefsLoaded);
  return { prefs, loaded };
}
