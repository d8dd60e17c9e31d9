import { allCatalogs, t } from '@/i18n/i18n';
import { NOTICES } from '@/i18n/notices';

interface Matcher {
  notice: string;
  pattern: RegExp;
  /** The placeholders, in the order of this language. */
  names: string[];
}

let matchers: Matcher[] | undefined;

/**
 * Notices are kept as they were written, in the language of the device that wrote them. Gives one in
 * the language of this device, and any other text as it is.
 */
export function retranslateSystem(text: string): string {
  if (!text) return text;
  matchers ??= createMatchers();
  for (const { notice, pattern, names } of matchers) {
    const found = pattern.exec(text);
    if (!found) continue;
    const values = names.map((name, index) => [name, found[index + 1] ?? '']);
    return values.length > 0 ? t(notice, Object.fromEntries(values)) : t(notice);
  }
  return text;
}

export function __resetRetranslateForTest(): void {
  matchers = undefined;
}

/** Whole texts first, then the longest pattern: "You joined the group" names nobody called "You". */
const createMatchers = (): Matcher[] =>
  Object.keys(NOTICES['zh-Hans'])
    .flatMap((notice) => {
      // The source text counts too, whether or not a catalog repeats it.
      const texts = new Set([notice, ...allCatalogs().map((catalog) => catalog[notice])]);
      return [...texts].flatMap((text) => (text ? matcherOf(notice, text) : []));
    })
    .sort(
      (a, b) =>
        Number(a.names.length > 0) - Number(b.names.length > 0) ||
        b.pattern.source.length - a.pattern.source.length,
    );

function matcherOf(notice: string, translated: string): Matcher {
  // With the group, every second part is the name of a placeholder.
  const parts = translated.split(/\{(\w+)\}/);
  const source = parts
    // Names may contain line breaks, which a dot wouldn't take.
    .map((part, index) => (index % 2 === 0 ? escaped(part) : String.raw`([\s\S]+?)`))
    .join('');
  return {
    notice,
    pattern: new RegExp(`^${source}$`),
    names: parts.filter((_, index) => index % 2 === 1),
  };
}

const escaped = (text: string): string => text.replace(/[.*+?^${}()|[\]\\]/g, String.raw`\$&`);
