import type { Translator } from '@/i18n/create-i18n';

/** `null` for a single result, which needs no count. */
export const hitCountLabel = (t: Translator, count: number): string | null =>
  count > 1 ? t('{count} 条相关记录', { count }) : null;

export const hitListTitle = (t: Translator, convName: string, count: number): string =>
  t('{convName} · {count} 条相关记录', { convName, count });
