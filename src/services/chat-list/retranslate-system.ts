import { allCatalogs, t } from '@/i18n/i18n';
import { NOTICES } from '@/i18n/notices';
import { DIRECTION_MARKS } from '@/lib/direction-marks';

interface Matcher {
  notice: string;
  pattern: RegExp;
  /** The names of the notice's placeholders, in the order in which `pattern` finds their values. */
  names: string[];
}

let matchers: Matcher[] | undefined;

/**
 * Translates a notice into the language of this device. Notices are stored in the language of the
 * device that wrote them. Any other text is returned unchanged.
 */
export function retranslateSystem(text: string): string {
  if (!text) return text;
  matchers ??= createMatchers();
  for (const { notice, pattern, names } of matchers) {
    const found = pattern.exec(text);
    if (!found) continue;
    const values = names.map((name, index) => [
      name,
      (found[index + 1] ?? '').replace(DIRECTION_MARKS, ''),
    ]);
    return values.length > 0 ? t(notice, Object.fromEntries(values)) : t(notice);
  }
  return text;
}

export function __resetRetranslateForTest(): void {
  matchers = undefined;
}

/**
 * Creates the patterns that recognise a notice in any language. Texts without placeholders come
 * first, then the longest pattern. Otherwise "You joined the group" could match a pattern in which
 * "You" is a name.
 */
const createMatchers = (): Matcher[] =>
  Object.keys(NOTICES['zh-Hans'])
    .flatMap((notice) => {
      // `notice` is Chinese, but the Chinese catalog may word it differently. Both versions are
      // recognised.
      const texts = new Set([notice, ...allCatalogs().map((catalog) => catalog[notice])]);
      return [...texts].flatMap((text) => (text ? matcherOf(notice, text) : []));
    })
    .sort(
      (a, b) =>
        Number(a.names.length > 0) - Number(b.names.length > 0) ||
        b.pattern.source.length - a.pattern.source.length,
    );

function matcherOf(notice: string, translated: string): Matcher {
  // `split` also returns what the parentheses match, so every second part is the name of a
  // placeholder.
  const parts = translated.split(/\{(\w+)\}/);
  const source = parts
    // Names may contain line breaks, which `.` doesn't match.
    .map((part, index) => (index % 2 === 0 ? escaped(part) : String.raw`([\s\S]+?)`))
    .join('');
  return {
    notice,
    pattern: new RegExp(`^${source}$`),
    names: parts.filter((_, index) => index % 2 === 1),
  };
}

const escaped = (text: string): string => text.replace(/[.*+?^${}()|[\]\\]/g, String.raw`\$&`);
