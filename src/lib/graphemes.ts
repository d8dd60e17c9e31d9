// Finds extended grapheme clusters, which Unicode defines and readers see as single characters, by
// one regular expression. `Intl.Segmenter` is missing on some phones, and on others it attaches
// marks to lone surrogates.

const EXTEND = '[\\p{Grapheme_Extend}\\p{Emoji_Modifier}\\u200D]';
const SPACING_MARK =
  '(?![\\u102B\\u102C\\u1038\\u1062-\\u1064\\u1067-\\u106D\\u1083\\u1087-\\u108C\\u108F\\u109A-\\u109C\\u1A61\\u1A63\\u1A64\\uAA7B\\uAA7D\\u{11720}\\u{11721}])[\\p{Mc}\\u0E33\\u0EB3]';

const PREPENDED =
  '\\u0600-\\u0605\\u06DD\\u070F\\u0890\\u0891\\u08E2\\u0D4E\\u{110BD}\\u{110CD}\\u{111C2}\\u{111C3}\\u{113D1}\\u{1193F}\\u{11941}\\u{11A84}-\\u{11A89}\\u{11D46}\\u{11F02}';

/** Characters that can't carry accents or other marks, including lone surrogates. */
const CONTROL = '[\\p{Cc}\\p{Cf}\\p{Cs}\\p{Zl}\\p{Zp}]';
const NO_CONTROL = `(?:${EXTEND}|[${PREPENDED}]|(?!${CONTROL})[^])`;

const LEAD = '[\\u1100-\\u115F\\uA960-\\uA97C]';
const VOWEL = '[\\u1160-\\u11A7\\uD7B0-\\uD7C6]';
const TAIL = '[\\u11A8-\\u11FF\\uD7CB-\\uD7FB]';
/**
 * Complete Korean syllables. Every 28th, an `OPEN_SYLLABLE`, ends in a vowel, and more vowels can
 * follow.
 */
const SYLLABLE = '[\\uAC00-\\uD7A3]';
const OPEN_SYLLABLE = `[${Array.from({ length: 399 }, (_, i) => String.fromCharCode(0xac00 + i * 28)).join('')}]`;
const HANGUL = `${LEAD}*(?:${OPEN_SYLLABLE}${VOWEL}*|${SYLLABLE}|${VOWEL}+)${TAIL}*|${LEAD}+|${TAIL}+`;

/** Indian consonants that form one character if a linking sign is between them. */
const LINKED =
  '[\\u0915-\\u0939\\u0958-\\u095F\\u0978-\\u097F\\u0995-\\u09A8\\u09AA-\\u09B0\\u09B2\\u09B6-\\u09B9\\u09DC\\u09DD\\u09DF\\u09F0\\u09F1\\u0A95-\\u0AA8\\u0AAA-\\u0AB0\\u0AB2\\u0AB3\\u0AB5-\\u0AB9\\u0AF9\\u0B15-\\u0B28\\u0B2A-\\u0B30\\u0B32\\u0B33\\u0B35-\\u0B39\\u0B5C\\u0B5D\\u0B5F\\u0B71\\u0C15-\\u0C28\\u0C2A-\\u0C39\\u0C58-\\u0C5A\\u0D15-\\u0D3A]';
const LINK = '[\\u094D\\u09CD\\u0ACD\\u0B4D\\u0C4D\\u0D4D]';
const MARK = `(?!\\u200C)${EXTEND}`;
const CONJUNCT = `${LINKED}(?:(?:(?!${LINK})${MARK})*${LINK}(?:${MARK})*${LINKED})+`;

const FLAG = '\\p{Regional_Indicator}{2}';
const EMOJI = `\\p{Extended_Pictographic}(?:(?:(?!\\u200D)${EXTEND})*\\u200D\\p{Extended_Pictographic})*`;

const CLUSTER = new RegExp(
  `\\r\\n|[${PREPENDED}]*(?:${HANGUL}|${FLAG}|${EMOJI}|${CONJUNCT}|${NO_CONTROL})(?:${EXTEND}|${SPACING_MARK})*|[^]`,
  'gu',
);

/**
 * Splits a text into what readers see as single characters. It is a generator, so callers can stop
 * early.
 */
export function* splitGraphemes(text: string): Generator<string, void> {
  for (const [cluster] of text.matchAll(CLUSTER)) yield cluster;
}

export const isEmojiPresentation = (codePoint: number): boolean =>
  /\p{Emoji_Presentation}/u.test(String.fromCodePoint(codePoint));

export const isExtendedPictographic = (codePoint: number): boolean =>
  /\p{Extended_Pictographic}/u.test(String.fromCodePoint(codePoint));
