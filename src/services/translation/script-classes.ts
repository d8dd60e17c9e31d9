import { type LanguageCode, primarySubtag } from './language-names';

const LETTER = /\p{L}/u;
const LATIN = /\p{sc=Latin}/u;
const HAN = /\p{sc=Han}/u;

/** The script in which each language is written. */
const SCRIPTS: ReadonlyMap<string, RegExp> = new Map([
  ['zh', HAN],
  ['ja', /[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}ーｰ]/u],
  ['ko', /\p{sc=Hangul}/u],
  ['ru', /\p{sc=Cyrillic}/u],
  ['ar', /\p{sc=Arabic}/u],
  ['th', /\p{sc=Thai}/u],
  ['hi', /\p{sc=Devanagari}/u],
  ...['en', 'vi', 'id', 'pt', 'es', 'fr', 'de', 'ms', 'it', 'tr'].map(
    (language) => [language, LATIN] as const,
  ),
]);

/** In these scripts, two letters can already be a word or a sentence. */
const DENSE = /[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}ーｰ\p{sc=Hangul}\p{sc=Thai}]/u;

export const hasLetters = (text: string): boolean => LETTER.test(text);

export const isAllHan = (text: string): boolean =>
  hasLetters(text) && lettersOf(text).every((letter) => HAN.test(letter));

/**
 * Returns the parts of a text that aren't in the language's script. Null if the script isn't known.
 */
export function foreignLetters(text: string, language: LanguageCode): string | null {
  const script = SCRIPTS.get(primarySubtag(language.trim().toLowerCase()));
  if (!script) return null;
  const isForeign = (character: string) => LETTER.test(character) && !script.test(character);
  return Array.from(text, (character) => (isForeign(character) ? character : ' '))
    .join('')
    .replace(/\s+/g, ' ')
    .trim();
}

/** Whether the foreign letters are more than a name or a symbol, and so worth translating. */
export function enoughForeign(letters: string): boolean {
  const all = lettersOf(letters);
  if (all.filter((letter) => DENSE.test(letter)).length >= 2) return true;
  return letters.split(' ').filter(hasLetters).length >= 2 && all.length >= 4;
}

const lettersOf = (text: string): string[] => [...text].filter((letter) => LETTER.test(letter));
