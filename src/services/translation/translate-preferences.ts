import { currentLocale } from '@/i18n/i18n';
import { kvGet, kvSet } from '@/state/persist';
import { createTranslatePreferences } from './create-translate-preferences';

// `persist` is part of an import cycle, so its functions can only be looked up when called.
export const { loadTranslatePrefs, patchTranslatePrefs } = createTranslatePreferences({
  kvGet: (key) => kvGet(key),
  kvSet: (key, value) => kvSet(key, value),
  currentLocale,
});
