import type { LanguageCode } from './language-names';
import { MLKIT_LANGS, type ModelCode } from './offline-languages';
import { hasLetters, isAllHan } from './script-classes';

/** Greetings are too short to be identified by statistics, so their languages are listed here. */
const GREETINGS: ReadonlyMap<string, LanguageCode> = new Map(
  Object.entries({
    en: 'hello hi hey bye ok okay yes no thanks sorry lol',
    de: 'hallo tschüss danke ja nein',
    fr: 'salut bonjour merci oui non',
    es: 'hola adiós gracias sí',
    it: 'ciao grazie',
    pt: 'olá oi tchau obrigado obrigada',
    tr: 'merhaba selam tamam',
    id: 'halo',
    ar: 'مرحبا',
  }).flatMap(([language, words]) => words.split(' ').map((word) => [word, language])),
);

/** How many characters of a text are used to identify its language. */
const ENOUGH = 1000;

/** Returns an empty text if the language can't be identified. */
export async function identifyLanguage(
  text: string,
  among: readonly ModelCode[] = MLKIT_LANGS,
): Promise<LanguageCode> {
  // Mentioned names are removed, because they say nothing about the language.
  const said = text.replace(/@\S+/g, ' ').trim().slice(0, ENOUGH);
  if (!hasLetters(said)) return '';
  if (isAllHan(said)) return 'zh';
  const words = said.toLowerCase().match(/[\p{L}\p{M}]+/gu) ?? [];
  const greeting = GREETINGS.get(words[0] ?? '') ?? '';
  if (greeting && words.length === 1) return greeting;
  const { detect } = await import('tinyld');
  return detect(said, { only: [...among] }) || greeting;
}
