import { systemLocale } from '@/platform/localization';
import { APP_LOCALE_CODES, type LocaleCode, SOURCE_LOCALE } from './locales';

/** Regions that write Chinese in traditional characters. */
const TRADITIONAL_REGIONS = ['tw', 'hk', 'mo'];

/** Languages that the app offers only in the variant of one region. */
const ONLY_VARIANTS: Partial<Record<string, LocaleCode>> = { pt: 'pt-BR', es: 'es-419' };

/** Returns the device's language as the system names it, such as "zh-Hant-TW". */
export function deviceLocaleRaw(): string {
  return systemLocale() || SOURCE_LOCALE;
}

export function matchLocale(raw: string): LocaleCode | null {
  const tag = raw.replaceAll('_', '-').trim().toLowerCase();
  const [language = '', ...rest] = tag.split('-');
  return codeOf(tag) ?? (language === 'zh' ? chineseOf(rest) : null) ?? variantOf(language);
}

/**
 * Returns the locale for a preference: for "system" the device's language, or simplified Chinese if
 * the app isn't translated into it, otherwise the preference itself.
 */
export function resolveLocale(preference: string, raw = deviceLocaleRaw()): string {
  return preference === 'system' ? (matchLocale(raw) ?? SOURCE_LOCALE) : preference;
}

const codeOf = (tag: string): LocaleCode | null =>
  APP_LOCALE_CODES.find((code) => code.toLowerCase() === tag) ?? null;

const variantOf = (language: string): LocaleCode | null =>
  ONLY_VARIANTS[language] ?? codeOf(language);

/** The script counts more than the region: "zh-Hans-HK" is simplified Chinese. */
function chineseOf(subtags: readonly string[]): LocaleCode {
  if (subtags.includes('hant')) return 'zh-Hant';
  if (subtags.includes('hans')) return 'zh-Hans';
  return subtags.some((subtag) => TRADITIONAL_REGIONS.includes(subtag)) ? 'zh-Hant' : 'zh-Hans';
}
