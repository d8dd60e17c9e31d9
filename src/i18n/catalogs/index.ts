import { NOTICES } from '@/i18n/notices';
import type { Catalog } from '../create-i18n';
import type { LocaleCode } from '../locales';

/** Said to whoever was removed, where the source text leaves open from what. */
const CHINESE_REMOVED = { 你已被移出: '你已被移出群聊' };

/** A language that is not listed here shows the Chinese texts. */
export const CATALOGS: readonly (readonly [LocaleCode, Catalog])[] = [
  ['zh-Hans', { ...NOTICES['zh-Hans'], ...CHINESE_REMOVED }],
  ['en', NOTICES.en],
];

/** Chinese needs none, as each text is its own translation. */
export const CATALOG_LOADERS: Partial<Record<LocaleCode, () => Promise<Catalog>>> = {
  en: () => withExtraEntries('en', import('./en')),
};

async function withExtraEntries(
  locale: Exclude<LocaleCode, 'zh-Hans'>,
  catalog: Promise<{ default: Catalog }>,
): Promise<Catalog> {
  const [{ default: texts }, { EXTRA_ENTRIES }] = await Promise.all([
    catalog,
    import('@/i18n/extra-entries'),
  ]);
  return { ...EXTRA_ENTRIES[locale], ...texts };
}
