import { APP_LOCALE_CODES } from '@/i18n/locales';
import type { LegalDoc, LegalTexts } from './blocks';
import en from './en';
import zhHans from './zh-Hans';
import zhHant from './zh-Hant';

/** The legal texts for each language. All languages except Chinese use the English ones. */
export const LEGAL: Readonly<Record<string, LegalTexts>> = {
  ...Object.fromEntries(APP_LOCALE_CODES.map((code) => [code, en])),
  'zh-Hans': zhHans,
  'zh-Hant': zhHant,
};

export const legalDoc = (locale: string, kind: keyof LegalTexts): LegalDoc =>
  (LEGAL[locale] ?? zhHans)[kind];
