import { isEmojiPresentation, isExtendedPictographic, splitGraphemes } from './graphemes';

// The length of names is limited by their width on the screen. A wide character counts as 2 units,
// every other visible character as 1.

export const NICKNAME_MAX_UNITS = 20;
export const CONTACT_REMARK_MAX_UNITS = 24;

/**
 * How far a Chinese word that is being typed may exceed the limit, because its phonetic spelling is
 * longer than the word.
 */
const SOUND_UNITS = 12;

/**
 * Characters that are twice as wide as Latin letters, such as Chinese ones, and the unassigned ones
 * between them. Emoji are handled elsewhere.
 */
const WIDE =
  /^[\u1100-\u115F\u2329\u232A\u2630-\u2637\u268A-\u268F\u2E80-\u303E\u3041-\u3247\u3250-\uA4C6\uA960-\uA97C\uAC00-\uD7A3\uF900-\uFAFF\uFE10-\uFE19\uFE30-\uFE6B\uFF01-\uFF60\uFFE0-\uFFE6\u{16FE0}-\u{1B2FF}\u{1D300}-\u{1D376}\u{1F200}-\u{1F2FF}\u{20000}-\u{3FFFD}]/u;

export function identityFieldLength(text: string): number {
  return lengthOf([...splitGraphemes(text)]);
}

/**
 * Cuts a text to the given width, in which a Latin letter counts as 1, and a Chinese character or
 * an emoji as 2. Doesn't split visible characters.
 */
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
 * Limits the text of a field after the user has typed or pasted. Only the inserted part is cut, not
 * the text around it.
 */
export function limitIdentityFieldEdit(before: string, after: string, budget: number): string {
  const length = identityFieldLength(after);
  // Names from other devices may already be too long. The user has to be able to shorten them step
  // by step.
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
 * Like `limitIdentityFieldEdit`, but a text with Chinese characters may exceed the limit until the
 * caller cuts it with `limitIdentityField`. Chinese words are typed by their sound: "zhong" is
 * wider than 中, and cutting it would stop the input.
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
    // These marks turn the character before them into an emoji or a keycap.
    /[\uFE0F\u20E3]/.test(cluster) ||
    (cluster.includes('\u200D') && isExtendedPictographic(first)) ||
    WIDE.test(cluster);
  return isWide ? 2 : 1;
}
