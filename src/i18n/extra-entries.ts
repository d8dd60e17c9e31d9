import type { Catalog } from './create-i18n';
import type { LocaleCode } from './locales';

/** Texts that came after the catalogs were closed. */
export const EXTRA_ENTRIES: Partial<Record<LocaleCode, Catalog>> = {
  en: {},
};
