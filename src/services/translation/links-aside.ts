/** Chinese and Japanese follow a link without a blank. */
const ADJOINING = String.raw`\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}ー`;
const INSIDE = String.raw`[^\s<>"\u3000-\u303F\uFF00-\uFFEF]`;
/** Of any kind: some open a group, or somebody's files. */
const LINK = String.raw`[a-z][a-z\d+.-]{0,30}://${INSIDE}*(?:/[${ADJOINING}]+|(?![${ADJOINING}])${INSIDE})`;
const MARK = /\{\s*(\d+)\s*\}/g;

/**
 * Puts marks in place of links, which are nobody's business and no language. What the author wrote
 * like a mark is treated the same.
 */
export function setLinksAside(text: string) {
  const aside: string[] = [];
  const marked = text.replace(new RegExp(`${LINK}|${MARK.source}`, 'giu'), (link) => {
    aside.push(link);
    return `{${aside.length}}`;
  });

  return {
    text: marked,
    /** Puts them into a translation. Those whose marks got lost come at its end. */
    putBack(translation: string): string {
      const lost = new Set(aside);
      const whole = translation.replace(MARK, (mark, number) => {
        const link = aside[number - 1];
        if (link) lost.delete(link);
        return link ?? mark;
      });
      return [whole, ...lost].join(' ');
    },
  };
}
