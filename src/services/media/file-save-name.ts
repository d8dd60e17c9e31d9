import { DIRECTION_MARKS } from '@/lib/direction-marks';
import { splitGraphemes } from '@/lib/graphemes';
import { utf8 } from '@/services/store/bytes';

/** The longest file name that all systems accept. */
const MOST_BYTES = 255;

// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what must go
const FORBIDDEN = /[\u0000-\u001f\u007f\p{Surrogate}/\\<>:"|?*]/gu;

const bytesIn = (text: string): number => utf8(text).length;

const clean = (name: string): string =>
  name.replace(DIRECTION_MARKS, '').replace(FORBIDDEN, '_').trim();

const isUsable = (name: string): boolean => !['', '.', '..'].includes(name);

/**
 * A file name that every system accepts, whatever name the sender chose. `sequence` is added to
 * distinguish files with the same name.
 */
export function fileSaveName(name: string, fallbackName: string, sequence = 0): string {
  if (!Number.isSafeInteger(sequence) || sequence < 0) throw new Error('ERR_FILE_NAME_SEQUENCE');
  const base = [clean(name), clean(fallbackName)].find(isUsable) ?? 'file';
  const dot = base.lastIndexOf('.');
  const hasExtension = dot > 0 && dot < base.length - 1;
  const stem = hasExtension ? base.slice(0, dot) : base;
  const number = sequence ? ` (${sequence})` : '';
  const suffix = number + (hasExtension ? base.slice(dot) : '');
  if (bytesIn(stem + suffix) <= MOST_BYTES) return stem + suffix;
  // If the extension is so long that no name fits before it, both are shortened as one text.
  return shorten(stem, `…${suffix}`) || shorten(base, `…${number}`);
}

/**
 * Shortens a name until it fits together with `suffix`. Never cuts within a visible character,
 * unless the first one alone is too long.
 */
const shorten = (stem: string, suffix: string): string =>
  keepStart(splitGraphemes(stem), suffix) || keepStart(stem, suffix);

/**
 * Joins as many characters as fit before the suffix in a file name of `MOST_BYTES`. The result is
 * empty if not even the first one does.
 */
function keepStart(characters: Iterable<string>, suffix: string): string {
  let left = MOST_BYTES - bytesIn(suffix);
  let kept = '';
  for (const character of characters) {
    left -= bytesIn(character);
    if (left < 0) break;
    kept += character;
  }
  return kept && kept + suffix;
}
