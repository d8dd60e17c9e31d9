import type { Translator } from '@/i18n/create-i18n';

type Words = Record<Intl.LDMLPluralRule, string>;

const RUSSIAN: Words = {
  zero: 'участников',
  one: 'участник',
  two: 'участника',
  few: 'участника',
  many: 'участников',
  other: 'участников',
};

const ARABIC: Words = {
  zero: 'أعضاء',
  one: 'عضو',
  two: 'عضوان',
  few: 'أعضاء',
  many: 'عضوًا',
  other: 'عضو',
};

/** "12 名成员". Russian and Arabic have a word of their own for nearly every number. */
export function formatGroupJoinPreviewMembers(
  count: number,
  locale: string,
  t: Translator,
): string {
  const n = Number.isFinite(count) ? Math.max(0, Math.trunc(count)) : 0;
  if (locale === 'ru') return `${n} ${RUSSIAN[pluralOf(n, locale)]}`;
  // Set apart, or else the number would stand on the wrong side of the word.
  if (locale === 'ar') return `\u2068${n}\u2069 ${ARABIC[pluralOf(n, locale)]}`;
  return t('{n} 名成员', { n });
}

function pluralOf(n: number, locale: string): Intl.LDMLPluralRule {
  try {
    return new Intl.PluralRules(locale).select(n);
  } catch {
    // Script engines of phones may know no plurals.
    return locale === 'ru' ? russianPlural(n) : arabicPlural(n);
  }
}

function russianPlural(n: number): Intl.LDMLPluralRule {
  const isTeen = Math.trunc(n / 10) % 10 === 1;
  if (n % 10 === 1 && !isTeen) return 'one';
  return n % 10 >= 2 && n % 10 <= 4 && !isTeen ? 'few' : 'many';
}

function arabicPlural(n: number): Intl.LDMLPluralRule {
  if (n <= 2) return (['zero', 'one', 'two'] as const)[n] ?? 'other';
  if (n % 100 >= 3 && n % 100 <= 10) return 'few';
  return n % 100 >= 11 ? 'many' : 'other';
}
