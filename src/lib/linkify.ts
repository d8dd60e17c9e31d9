import { DIRECTION_MARK } from './direction-marks';

/**
 * Characters that end a link. Quotes, dashes, full-width punctuation and emoji often follow it
 * without a space. Direction marks could make a link look like one to another site.
 */
const ENDS = String.raw`${DIRECTION_MARK}\s<>"'\]«»—…\u201C-\u201F\u3000-\u303F\uFF00-\uFFEF\p{Extended_Pictographic}`;
/**
 * Thai, Japanese, Chinese and Korean letters. In these languages the sentence may continue directly
 * after a link.
 */
const SPACELESS = String.raw`\u0E00-\u0E7F\u3040-\u9FFF\uAC00-\uD7AF`;

/**
 * Matches a link. Letters of languages without spaces also end it, unless a part of the path begins
 * with them.
 */
const LINK = new RegExp(
  `https?://[^${ENDS}${SPACELESS}/]+(?:/(?:[${SPACELESS}][^${ENDS}/]*|[^${ENDS}${SPACELESS}/]*))*`,
  'giu',
);

/** These characters belong to a link only if more of it follows. */
const CLOSING = /[.,;:!?–‘’،؛؟।]/;

export interface LinkSegment {
  text: string;
  /** The web address of a link, which may differ from the visible text. Missing for other text. */
  url?: string;
}

/** Splits a text into links and other text. All segments joined give the original text. */
export function linkifySegments(text: string): LinkSegment[] {
  const segments: LinkSegment[] = [];
  let end = 0;
  for (const { 0: run, index } of text.matchAll(LINK)) {
    const link = withoutSentence(run);
    const url = webAddress(link);
    if (!url) continue;
    if (index > end) segments.push({ text: text.slice(end, index) });
    segments.push({ text: link, url });
    end = index + link.length;
  }
  if (end < text.length) segments.push({ text: text.slice(end) });
  return segments;
}

/**
 * Removes what belongs to the sentence around a link: final punctuation, and a closing bracket
 * whose opening one is before the link, with everything after it.
 */
function withoutSentence(run: string): string {
  let depth = 0;
  const outside = run.split('').findIndex((character) => {
    if (character === '(') depth += 1;
    if (character === ')') depth -= 1;
    return depth < 0;
  });
  let end = outside < 0 ? run.length : outside;
  while (CLOSING.test(run.charAt(end - 1))) end -= 1;
  return run.slice(0, end);
}

/**
 * Whether the text may contain a link. For speed only the first match is looked for, without
 * checking whether it is a valid address: a text from a stranger could contain thousands.
 */
export const hasLink = (text: string): boolean => text.search(LINK) >= 0;

/**
 * Returns the address if it is a web address, otherwise `null`. Others must not be opened: in
 * browsers they can run scripts.
 */
export function webAddress(text: string, base?: string): string | null {
  const url = parseUrl(text, base);
  return url && /^https?:$/.test(url.protocol) ? url.href : null;
}

/**
 * Matches addresses with an impossibly long host. Parsing one with accents takes quadratic time
 * before it is refused.
 */
const ENDLESS_HOST = /^(?:[a-z][a-z\d+.-]*:)?[\s/\\]*[^/\\?#]{1000}/i;

export function parseUrl(text: string, base?: string): URL | null {
  if (ENDLESS_HOST.test(text)) return null;
  try {
    return new URL(text, base);
  } catch {
    return null;
  }
}
