/**
 * Chinese and Japanese text may follow a link without a space. So a link doesn't end with these
 * characters, unless they come right after a slash.
 */
const ADJOINING = String.raw`\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}ー`;
const INSIDE = String.raw`[^\s<>"\u3000-\u303F\uFF00-\uFFEF]`;
/**
 * Matches links of any scheme, because a translation service mustn't see the app's own links
 * either: some let people into a group.
 */
const LINK = String.raw`[a-z][a-z\d+.-]{0,30}://${INSIDE}*(?:/[${ADJOINING}]+|(?![${ADJOINING}])${INSIDE})`;
const MARK = /\{\s*(\d+)\s*\}/g;

/**
 * Replaces links with marks such as `{1}` before a text is translated. Links may be private, and
 * they belong to no language. Text of the author that looks like a mark is replaced as well.
 */
export function setLinksAside(text: string) {
  const aside: string[] = [];
  const marked = text.replace(new RegExp(`${LINK}|${MARK.source}`, 'giu'), (link) => {
    aside.push(link);
    return `{${aside.length}}`;
  });

  return {
    text: marked,
    /**
     * Puts the links back in place of the marks that stood for them during the translation. Links
     * whose marks were lost are added at the end. A repeated mark is left out: by repeating that of a
     * long link, a server could make a huge text.
     */
    putBack(translation: string): string {
      const lost = new Set(aside);
      const left = [...aside];
      const whole = translation.replace(MARK, (mark, number) => {
        const link = left[number - 1];
        if (link === undefined) return mark;
        left[number - 1] = '';
        lost.delete(link);
        return link;
      });
      return [whole, ...lost].join(' ');
    },
  };
}
