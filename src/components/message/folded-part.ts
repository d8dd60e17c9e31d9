import { splitGraphemes } from '@/lib/graphemes';
import { fluentEmojiSource } from './fluent-emoji';

/** A longer text shows so many lines until it is unfolded. */
export const FOLD_MAX_LINES = 30;

/** No line holds more letters, however narrow they are. A picture is as wide as six of them. */
const LINE = 80;
const PICTURE = 6;
/** In UTF-16 units. Any number of marks can be heaped upon a letter, and take ages to lay out. */
const LETTER = 8;
const MOST_HEAPED = 100;

/** A beginning that surely fills the folded lines and more, so that the rest needn't be drawn. */
export function foldedPart(text: string): string {
  let lines = 0;
  let width = 0;
  let end = 0;
  for (const cluster of splitGraphemes(text)) {
    if (cluster.length > MOST_HEAPED) return text.slice(0, end + MOST_HEAPED);
    end += cluster.length;
    if (cluster.endsWith('\n')) {
      lines += Math.max(1, Math.ceil(width / LINE));
      width = 0;
    } else {
      width += fluentEmojiSource(cluster) ? PICTURE : Math.max(1, cluster.length / LETTER);
    }
    if (lines + width / LINE > FOLD_MAX_LINES) break;
  }
  return text.slice(0, end);
}
