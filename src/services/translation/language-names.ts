/**
 * For example "en", "zh-Hans" or "pt-BR". The translation servers and the device spell some
 * languages differently.
 */
export type LanguageCode = string;

export interface LanguageLabel {
  /** The language's name in the language itself. */
  native: string;
  /** The language's name in Chinese, which screens translate. */
  secondary: string;
}

const label = (native: string, secondary = native): LanguageLabel => ({ native, secondary });

const LANGUAGE_NAMES: ReadonlyMap<LanguageCode, LanguageLabel> = new Map(
  Object.entries({
    zh: label('简体中文'),
    'zh-Hans': label('简体中文'),
    'zh-Hant': label('繁體中文'),
    en: label('English', '英语'),
    ja: label('日本語', '日语'),
    ko: label('한국어', '韩语'),
    es: label('Español', '西班牙语'),
    'es-419': label('Español', '西班牙语'),
    fr: label('Français', '法语'),
    ru: label('Русский', '俄语'),
    ar: label('العربية', '阿拉伯语'),
    de: label('Deutsch', '德语'),
    pt: label('Português', '葡萄牙语'),
    'pt-BR': label('Português', '葡萄牙语'),
    tr: label('Türkçe', '土耳其语'),
    id: label('Bahasa Indonesia', '印尼语'),
    it: label('Italiano', '意大利语'),
    vi: label('Tiếng Việt', '越南语'),
    th: label('ภาษาไทย', '泰语'),
    hi: label('हिन्दी', '印地语'),
    nl: label('Nederlands', '荷兰语'),
    pl: label('Polski', '波兰语'),
    sv: label('Svenska', '瑞典语'),
    uk: label('Українська', '乌克兰语'),
    fa: label('فارسی', '波斯语'),
    ms: label('Bahasa Melayu', '马来语'),
    fil: label('Filipino', '菲律宾语'),
  }),
);

/**
 * The name of a language for the user. A variant without a name of its own has that of its
 * language, and an unknown language is named by its code.
 */
export const languageName = (code: LanguageCode): LanguageLabel =>
  LANGUAGE_NAMES.get(code) ?? LANGUAGE_NAMES.get(primarySubtag(code)) ?? label(code);

export const languageNative = (code: LanguageCode): string => languageName(code).native;

/** For example "pt" for "pt-BR". */
export const primarySubtag = (code: LanguageCode): string => code.split(/[-_]/)[0] ?? '';
