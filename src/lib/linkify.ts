/** Chinese text, full-width punctuation and emoji end a link, as people write them without a space. */
const LINK =
  /https?:\/\/[^\s<>"')\]\u3000-\u303F\u4E00-\u9FFF\uFF00-\uFFEF\p{Extended_Pictographic}]+/giu;

/** Belongs to the sentence around the link. */
const SENTENCE_END = /[.,;:!?]+$/;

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
    const link = run.replace(SENTENCE_END, '');
    const url = webAddress(link);
    if (!url) continue;
    if (index > end) segments.push({ text: text.slice(end, index) });
    segments.push({ text: link, url });
    end = index + link.length;
  }
  if (end < text.length) segments.push({ text: text.slice(end) });
  return segments;
}

export const hasLink = (text: string): boolean => linkifySegments(text).some(({ url }) => url);

/** Nothing else may be opened: in the browser an address of another kind can run a script. */
export function webAddress(text: string, base?: string): string | null {
  const url = parseUrl(text, base);
  return url && /^https?:$/.test(url.protocol) ? url.href : null;
}

export function parseUrl(text: string, base?: string): URL | null {
  try {
    return new URL(text, base);
  } catch {
    return null;
  }
}
