/** Of any kind: some open a group, or somebody's files. */
const LINK = /[a-z][a-z\d+.-]*:\/\/[^\s<>"\u3000-\u303F\uFF00-\uFFEF]+/gi;
const MARK = /\{\s*(\d+)\s*\}/g;

/**
 * Puts marks in place of links, which are nobody's business and no language. What the author wrote
 * like a mark is treated the same.
 */
export function setLinksAside(text: string) {
  const aside: string[] = [];
  const marked = text.replace(new RegExp(`${LINK.source}|${MARK.source}`, 'gi'), (link) => {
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
