import { EMOJI } from './emoji';
import { receivedText } from './received-values';

/** What can't be seen, or only changes the direction of the text around it. */
const INVISIBLE = String.raw`\p{Cc}\p{Cf}\p{Default_Ignorable_Code_Point}\u2800`;

/**
 * Letters that may be followed by an invisible character. Those from Arabic to Khmer and Mongolian,
 * and their marks, are joined or kept apart by it, and a Chinese character gets another form.
 */
const JOINED = String.raw`(?![${INVISIBLE}])[\u0600-\u1CFF\uA800-\uABFF\u{11000}-\u{11FFF}][\u180B-\u180F\u200C\u200D]`;
const VARIED = String.raw`\p{Ideographic}[\uFE00-\uFE0F\u{E0100}-\u{E01EF}]`;

const NEEDED_OR_INVISIBLE = new RegExp(`(${EMOJI}|${JOINED}|${VARIED})|[${INVISIBLE}]`, 'gu');

/** At signs, blanks, and accents that have no letter. */
const BEFORE_A_NAME = /^[\s\p{M}@＠﹫]+/u;

/**
 * Reads a name that somebody else has chosen, for themselves, for a group or for a card. It has no
 * invisible characters, except where letters and emoji need them, stays in one line, and doesn't
 * look like a username. Empty if nothing is left, and `undefined` for anything but a text.
 */
export function receivedName(value: unknown, most?: number): string | undefined {
  if (typeof value !== 'string') return undefined;
  return (receivedText(value, most) ?? '')
    .replace(/[\t-\r\x85\u2028\u2029]+/g, ' ')
    .replace(NEEDED_OR_INVISIBLE, '$1')
    .replace(BEFORE_A_NAME, '')
    .trimEnd();
}
