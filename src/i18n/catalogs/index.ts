import { NOTICES } from '@/i18n/notices';
import type { Catalog } from '../create-i18n';
import type { LocaleCode } from '../locales';

/**
 * The key only says "You were removed". The Chinese text must also say that it was from the group.
 */
const CHINESE_REMOVED = { 你已被移出: '你已被移出群聊' };

/**
 * The notices in chats, in every language. They are always loaded, because a notice arrives in its
 * author's language and must be recognised before it can be translated.
 */
export const CATALOGS = Object.entries({
  ...NOTICES,
  'zh-Hans': { ...NOTICES['zh-Hans'], ...CHINESE_REMOVED },
  'zh-Hant': { ...NOTICES['zh-Hant'], ...CHINESE_REMOVED },
});

/** Simplified Chinese needs no catalog, as the texts in the code are Chinese. */
export const CATALOG_LOADERS: Partial<Record<LocaleCode, () => Promise<Catalog>>> = {
  'zh-Hant': () => together(import('./zh-Hant'), import('../extra-entries/zh-Hant')),
  en: () => together(import('./en'), import('../extra-entries/en')),
  ko: () => together(import('./ko'), import('../extra-entries/ko')),
  ja: () => together(import('./ja'), import('../extra-entries/ja')),
  th: () => together(import('./th'), import('../extra-entries/th')),
  vi: () => together(import('./vi'), import('../extra-entries/vi')),
  id: () => together(import('./id'), import('../extra-entries/id')),
  ms: () => together(import('./ms'), import('../extra-entries/ms')),
  hi: () => together(import('./hi'), import('../extra-entries/hi')),
  de: () => together(import('./de'), import('../extra-entries/de')),
  ru: () => together(import('./ru'), import('../extra-entries/ru')),
  fr: () => together(import('./fr'), import('../extra-entries/fr')),
  it: () => together(import('./it'), import('../extra-entries/it')),
  'pt-BR': () => together(import('./pt-BR'), import('../extra-entries/pt-BR')),
  'es-419': () => together(import('./es-419'), import('../extra-entries/es-419')),
  tr: () => together(import('./tr'), import('../extra-entries/tr')),
  ar: () => together(import('./ar'), import('../extra-entries/ar')),
};

async function together(...parts: Promise<{ default: Catalog }>[]): Promise<Catalog> {
  const catalogs = await Promise.all(parts);
  return Object.assign({}, ...catalogs.reverse().map((part) => part.default));
}
