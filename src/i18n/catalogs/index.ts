import type { Catalog } from '../create-i18n';
import type { LocaleCode } from '../locales';

/** Said to whoever was removed, where the source text leaves open from what. */
const CHINESE_REMOVED = { 你已被移出: '你已被移出群聊' };

/** A language whose file is not listed here shows the Chinese texts. */
export const CATALOGS: readonly (readonly [LocaleCode, Catalog])[] = [['zh-Hans', CHINESE_REMOVED]];
