import { splitGraphemes } from '@/lib/graphemes';
import { fluentEmojiSource } from './fluent-emoji';

/** Number of lines that a long text shows until it is unfolded. */
export const FOLD_MAX_LINES = 30;

/**
 * More letters than fit on any line, even if they are narrow. An emoji picture is as wide as six of
 * them.
 */
const LINE = 80;
const PICTURE = 6;
/**
 * How many UTF-16 units count as one letter. A letter can have any number of combining marks, which
 * take very long to lay out, so it may count as several.
 */
const LETTER = 8;
const MOST_HEAPED = 100;

/** The beginning of a text, long enough to fill all folded lines. The rest needn't be laid out. */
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
