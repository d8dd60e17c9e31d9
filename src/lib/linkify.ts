/** Never part of a link: quotes, dashes, full-width marks and emoji follow without a space. */
const ENDS = String.raw`\s<>"'\]«»—…\u201C-\u201F\u3000-\u303F\uFF00-\uFFEF\p{Extended_Pictographic}`;
/** Thai, Japanese, Chinese and Korean: the sentence goes on without a space. */
const SPACELESS = String.raw`\u0E00-\u0E7F\u3040-\u9FFF\uAC00-\uD7AF`;

/** Such text ends it, too, but for a part of the path that begins with it. */
const LINK = new RegExp(
  `https?://[^${ENDS}${SPACELESS}/]+(?:/(?:[${SPACELESS}][^${ENDS}/]*|[^${ENDS}${SPACELESS}/]*))*`,
  'giu',
);

/** Part of a link only where it goes on behind them. */
const CLOSING = /[.,;:!?–‘’،؛؟।]/;

export interface LinkSegment {
  text: string;
  /** Of a link: a web address, whatever the text says. */
  url?: string;
}

/** Cuts a text into links and what stands between them. Together the segments are the text. */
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

/** Without what belongs to the sentence around the link: its punctuation, and brackets that open outside. */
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

/** Looks no further than the first, which may lead nowhere: a stranger's text can hold thousands. */
export const hasLink = (text: string): boolean => text.search(LINK) >= 0;

/** Nothing else may be opened: in the browser an address of another kind can run a script. */
export function webAddress(text: string, base?: string): string | null {
  const url = parseUrl(text, base);
  return url && /^https?:$/.test(url.protocol) ? url.href : null;
}

/** No host is so long. Accents in one take their number squared, before it is refused. */
const ENDLESS_HOST = /^(?:[a-z][a-z\d+.-]*:)?[\s/\\]*[^/\\?#]{1000}/i;

export function parseUrl(text: string, base?: string): URL | null {
  if (ENDLESS_HOST.test(text)) return null;
  try {
    return new URL(text, base);
  } catch {
    return null;
  }
}
