import { useSyncExternalStore } from 'react';
import { createPrivacyPreferences } from '@/services/account/privacy-preferences';
import { getPrivacyPrefs, putPrivacyPrefs } from '@/services/account/privacy-requests';

export const {
  hydratePrivacyPrefs,
  privacyPrefsLoadedFor,
  getPrivacyPrefsSnapshot,
  privacyPrefsOf,
  updatePrivacyPrefs,
  subscribePrivacyPrefs,
  privacyPrefsLoaded,
} = createPrivacyPreferences({ getPrivacyPrefs, putPrivacyPrefs });

/** The defaults until they are loaded. */
export function usePrivacyPrefs() {
  const prefs = useSyncExternalStore(subscribePrivacyPrefs, getPrivacyPrefsSnapshot);
  const loaded = useSyncExternalStore(subscribePrivacyPrefs, privacyPrefsLoaded);
  return { prefs, loaded };
}
