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

/**
 * For example "12 名成员". Russian and Arabic need several forms of the word for different numbers.
 */
export function formatGroupJoinPreviewMembers(
  count: number,
  locale: string,
  t: Translator,
): string {
  const n = Number.isFinite(count) ? Math.max(0, Math.trunc(count)) : 0;
  if (locale === 'ru') return `${n} ${RUSSIAN[pluralOf(n, locale)]}`;
  // The isolating marks keep the number on the correct side of the Arabic word.
  if (locale === 'ar') return `\u2068${n}\u2069 ${ARABIC[pluralOf(n, locale)]}`;
  return t('{n} 名成员', { n });
}

function pluralOf(n: number, locale: string): Intl.LDMLPluralRule {
  try {
    return new Intl.PluralRules(locale).select(n);
  } catch {
    // Not every phone has `Intl.PluralRules`, so these rules replace it.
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
