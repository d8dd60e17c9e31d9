import { APP_LOCALE_CODES } from '@/i18n/locales';
import type { TranslateServiceKind } from './create-translate-preferences';
import { type LanguageCode, primarySubtag } from './language-names';
import { MLKIT_LANGS, mlkitModelCode, normalizeLang } from './offline-languages';

/** The languages that the app's own server translates, in the order in which screens list them. */
export const PRALWEN_LANGS: readonly LanguageCode[] = [
  ...['zh-Hans', 'zh-Hant', 'en', 'ja', 'ko', 'es-419', 'fr', 'ru', 'ar', 'de', 'pt-BR', 'tr'],
  ...['id', 'it', 'vi', 'th', 'hi', 'ms'],
];

/**
 * The languages planned for "thirdparty", the proxy to other translation services. It doesn't
 * accept all of them yet.
 */
export const THIRDPARTY_LANGS: readonly LanguageCode[] = [
  ...['zh-Hans', 'zh-Hant', 'en', 'ja', 'ko', 'es-419', 'fr', 'ru', 'ar', 'de', 'pt-BR', 'tr'],
  ...['id', 'it', 'vi', 'th', 'hi', 'nl', 'pl', 'sv', 'uk', 'fa', 'ms', 'fil'],
];

export function langsForKind(kind: TranslateServiceKind): readonly LanguageCode[] {
  if (kind === 'offline') return APP_LOCALE_CODES;
  if (kind === 'pralwen') return PRALWEN_LANGS;
  // Leaves out languages that the proxy to other translation services doesn't accept yet.
  return THIRDPARTY_LANGS.filter((code) => isSupported(kind, code));
}

/** Returns the language code as the translation servers spell it, such as "zh-Hans" for "zh-CN". */
export function toProductLang(code: LanguageCode): LanguageCode {
  const lower = code.trim().toLowerCase();
  if (/^zh(-(hans|cn|sg))?$/.test(lower)) return 'zh-Hans';
  if (/^zh-(hant|tw|hk)$/.test(lower)) return 'zh-Hant';
  if (/^pt(-|$)/.test(lower)) return 'pt-BR';
  if (/^es(-|$)/.test(lower)) return 'es-419';
  return primarySubtag(lower);
}

/** Returns the language code as the given service spells it. */
export const canonLangFor = (kind: TranslateServiceKind, code: LanguageCode): LanguageCode =>
  kind === 'offline' ? normalizeLang(code) : toProductLang(code);

/** Only "thirdparty" accepts "auto" as a source, because it identifies the language itself. */
export function isSupported(kind: TranslateServiceKind, code: LanguageCode): boolean {
  if (kind === 'offline') return MLKIT_LANGS.includes(mlkitModelCode(code));
  const language = toProductLang(code);
  return language === 'auto' ? kind === 'thirdparty' : PRALWEN_LANGS.includes(language);
}

/**
 * Whether a service can translate between two languages. If so, both codes are spelled as the
 * service expects them.
 */
export type LangCheckResult =
  | { ok: true; src: LanguageCode; tgt: LanguageCode }
  | { ok: false; reason: 'same-lang' | 'src-unsupported' | 'tgt-unsupported' };

export function checkLangs(
  kind: TranslateServiceKind,
  source: LanguageCode,
  target: LanguageCode,
): LangCheckResult {
  const src = canonLangFor(kind, source);
  const tgt = canonLangFor(kind, target);
  if (src && src === tgt) return { ok: false, reason: 'same-lang' };
  if (!isSupported(kind, src)) return { ok: false, reason: 'src-unsupported' };
  return isSupported(kind, tgt) ? { ok: true, src, tgt } : { ok: false, reason: 'tgt-unsupported' };
}
