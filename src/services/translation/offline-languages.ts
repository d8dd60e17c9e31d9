import { type LanguageCode, primarySubtag } from './language-names';

/** The language code of a translation model on the device. Both Chinese scripts share one model. */
export type ModelCode = string;

/** All languages for which the device can download a model. */
export const MLKIT_LANGS: readonly ModelCode[] = (
  'af ar be bg bn ca cs cy da de el en eo es et fa fi fr ga gl gu he hi hr ht hu id is it ja ka kn ' +
  'ko lt lv mk mr ms mt nl no pl pt ro ru sk sl sq sv sw ta te th tl tr uk ur vi zh'
).split(' ');

/** Why a text can't be translated on the device. */
export type OfflineObstacle =
  | { kind: 'native-absent' }
  | { kind: 'unsupported'; lang: ModelCode }
  | { kind: 'missing-pack'; langs: ModelCode[] };

/**
 * Returns the code for translations on the device: "zh-Hant" for traditional Chinese, otherwise
 * only the language, such as "pt" for "pt-BR".
 */
export function normalizeLang(code: LanguageCode): LanguageCode {
  const trimmed = code.trim();
  return /^zh-(hant|tw|hk)$/i.test(trimmed) ? 'zh-Hant' : primarySubtag(trimmed.toLowerCase());
}

export const mlkitModelCode = (code: LanguageCode): ModelCode => primarySubtag(normalizeLang(code));

/**
 * Returns why the device can't translate between two languages. Null if it can, and has both
 * models.
 */
export function precheckOffline(
  source: ModelCode,
  target: ModelCode,
  /** Undefined if the device has no translator. */
  downloaded: readonly ModelCode[] | undefined,
): OfflineObstacle | null {
  if (!downloaded) return { kind: 'native-absent' };
  const pair = [source, target];
  const unknown = pair.find((model) => !MLKIT_LANGS.includes(model));
  if (unknown !== undefined) return { kind: 'unsupported', lang: unknown };
  const langs = pair.filter((model) => !downloaded.includes(model));
  return langs.length > 0 ? { kind: 'missing-pack', langs } : null;
}
