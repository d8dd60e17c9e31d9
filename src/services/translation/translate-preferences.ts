import { currentLocale } from '@/i18n/i18n';
import { kvGet, kvSet } from '@/state/persist';
import { createTranslatePreferences } from './create-translate-preferences';

// Looked up when called: `persist` belongs to a load cycle.
export const { loadTranslatePrefs, patchTranslatePrefs } = createTranslatePreferences({
  kvGet: (key) => kvGet(key),
  kvSet: (key, value) => kvSet(key, value),
  currentLocale,
});
