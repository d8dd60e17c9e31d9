import type { Translator } from '@/i18n/create-i18n';

/** A single hit shows no count. */
export const hitCountLabel = (t: Translator, count: number): string | null =>
  count > 1 ? t('{count} 条相关记录', { count }) : null;

export const hitListTitle = (t: Translator, convName: string, count: number): string =>
  t('{convName} · {count} 条相关记录', { convName, count });
