import { isEmojiPresentation, isExtendedPictographic, splitGraphemes } from './graphemes';

// Names are limited by the room they take on screen, in input units: 2 for what is drawn wide, 1 for
// anything else that a reader takes for one character.

export const NICKNAME_MAX_UNITS = 20;
export const CONTACT_REMARK_MAX_UNITS = 24;

/** More than the sound of any word takes that is chosen in one go. */
const SOUND_UNITS = 12;

/**
 * East Asian Width "Wide" and "Fullwidth" after Unicode Standard Annex #11, which regular
 * expressions don't know, but for what emoji cover. Unassigned places between them are taken along.
 */
const WIDE =
  /^[\u1100-\u115F\u2329\u232A\u2630-\u2637\u268A-\u268F\u2E80-\u303E\u3041-\u3247\u3250-\uA4C6\uA960-\uA97C\uAC00-\uD7A3\uF900-\uFAFF\uFE10-\uFE19\uFE30-\uFE6B\uFF01-\uFF60\uFFE0-\uFFE6\u{16FE0}-\u{1B2FF}\u{1D300}-\u{1D376}\u{1F200}-\u{1F2FF}\u{20000}-\u{3FFFD}]/u;

export function identityFieldLength(text: string): number {
  return lengthOf([...splitGraphemes(text)]);
}

/** Never cuts through what a reader takes for one character. */
export function limitIdentityField(text: string, budget: number): string {
  let kept = '';
  let units = 0;
  for (const cluster of splitGraphemes(text)) {
    units += unitsOf(cluster);
    if (units > budget) break;
    kept += cluster;
  }
  return kept;
}

/**
 * What a text field keeps when somebody has typed or pasted. Only the inserted part is cut, and the
 * text around it stays.
 */
export function limitIdentityFieldEdit(before: string, after: string, budget: number): string {
  const length = identityFieldLength(after);
  // Names from other devices may be too long already; these can be shortened step by step.
  if (length <= budget || length < identityFieldLength(before)) return after;

  const old = [...splitGraphemes(before)];
  const edited = [...splitGraphemes(after)];
  const shorter = Math.min(old.length, edited.length);
  let head = 0;
  while (head < shorter && old[head] === edited[head]) head += 1;
  let tail = 0;
  while (tail < shorter - head && old.at(-1 - tail) === edited.at(-1 - tail)) tail += 1;

  const end = edited.length - tail;
  const around = [...edited.slice(0, head), ...edited.slice(end)];
  const inserted = limitIdentityField(edited.slice(head, end).join(''), budget - lengthOf(around));
  return inserted ? edited.slice(0, head).join('') + inserted + edited.slice(end).join('') : before;
}

/**
 * The same for languages whose input methods first write how a word sounds: "zhong" takes more room
 * than 中, and cutting it would end the choice. Such a text may run over until the field is left.
 */
export function limitIdentityFieldTyping(before: string, after: string, budget: number): string {
  const hasSounds = [...splitGraphemes(after)].some((cluster) => WIDE.test(cluster));
  return limitIdentityFieldEdit(before, after, budget + (hasSounds ? SOUND_UNITS : 0));
}

const lengthOf = (clusters: readonly string[]): number =>
  clusters.reduce((units, cluster) => units + unitsOf(cluster), 0);

function unitsOf(cluster: string): number {
  const first = cluster.codePointAt(0) ?? 0;
  const isWide =
    isEmojiPresentation(first) ||
    // Drawn as an emoji, or as a key of a keyboard.
    /[\uFE0F\u20E3]/.test(cluster) ||
    (cluster.includes('\u200D') && isExtendedPictographic(first)) ||
    WIDE.test(cluster);
  return isWide ? 2 : 1;
}
