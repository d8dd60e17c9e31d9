import { currentLocale } from '@/i18n/i18n';
import { kvGet, kvSet } from '@/state/persist';
import { createTranslatePreferences } from './create-translate-preferences';

export const { loadTranslatePrefs, patchTranslatePrefs } = createTranslatePreferences({
  kvGet,
  kvSet,
  currentLocale,
});
