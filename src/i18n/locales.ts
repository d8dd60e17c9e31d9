/**
 * The app's languages, in the order in which screens list them. Each name is written in its own
 * language.
 */
export const APP_LOCALES = [
  { code: 'zh-Hans', native: '简体中文' },
  { code: 'zh-Hant', native: '繁體中文' },
  { code: 'en', native: 'English' },
  { code: 'ko', native: '한국어' },
  { code: 'ja', native: '日本語' },
  { code: 'th', native: 'ไทย' },
  { code: 'vi', native: 'Tiếng Việt' },
  { code: 'id', native: 'Bahasa Indonesia' },
  { code: 'ms', native: 'Bahasa Melayu' },
  { code: 'hi', native: 'हिन्दी' },
  { code: 'de', native: 'Deutsch' },
  { code: 'ru', native: 'Русский' },
  { code: 'fr', native: 'Français' },
  { code: 'it', native: 'Italiano' },
  { code: 'pt-BR', native: 'Português (Brasil)' },
  { code: 'es-419', native: 'Español (Latinoamérica)' },
  { code: 'tr', native: 'Türkçe' },
  { code: 'ar', native: 'العربية' },
] as const;

export type LocaleCode = (typeof APP_LOCALES)[number]['code'];

export const APP_LOCALE_CODES: readonly LocaleCode[] = APP_LOCALES.map(({ code }) => code);

/** The languages that the settings screen lists. */
export const UI_LOCALES: readonly { code: LocaleCode; native: string }[] = [...APP_LOCALES];

/** The storage key of the chosen language. */
export const LOCALE_KEY = 'ui.lang.v1';

/** The language of the texts in the code. */
export const SOURCE_LOCALE: LocaleCode = 'zh-Hans';

export const FALLBACK_LOCALE: LocaleCode = 'en';
