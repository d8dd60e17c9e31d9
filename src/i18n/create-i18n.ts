import { messageOf } from '@/lib/errors';
import { LEFTWARD, RIGHTWARD } from '@/lib/letter-directions';
import { SOURCE_LOCALE } from './locales';

/** Maps the Chinese text in the code to its translation. Both contain the same `{placeholders}`. */
export type Catalog = Readonly<Record<string, string>>;

export type TextParams = Readonly<Record<string, string | number>>;
export type Translator = (text: string, params?: TextParams) => string;

interface I18nPorts {
  /** Texts that are always loaded, in every language. */
  catalogs: readonly (readonly [code: string, catalog: Catalog])[];
  /** Functions that load a language's other texts, which aren't in `catalogs`, at its first use. */
  loaders: Readonly<Partial<Record<string, () => Promise<Catalog>>>>;
  readPreference(): Promise<string | null>;
  writePreference(preference: string): Promise<void>;
  /** Returns the locale for a preference. "system" stands for the device's language. */
  resolve(preference: string): string;
  /** Tells the browser's screen readers which language the app uses. Does nothing on phones. */
  sync(locale: string): Promise<void>;
}

export function createI18n({ resolve, sync, ...ports }: I18nPorts) {
  const catalogs = new Map<string, Catalog>(ports.catalogs);
  const loaders = new Map(Object.entries(ports.loaders));
  const listeners = new Set<() => void>();
  let preference = 'system';
  let current: string = SOURCE_LOCALE;

  function notify(): void {
    for (const listener of [...listeners]) {
      try {
        listener();
      } catch (error) {
        console.warn('[i18n] 语言监听器抛错,已忽略', error);
      }
    }
  }

  /** Looks only at the catalog's own entries, because a contact may be called "constructor". */
  function entryOf(locale: string, text: string): string | undefined {
    const catalog = catalogs.get(locale);
    return catalog && Object.hasOwn(catalog, text) ? catalog[text] : undefined;
  }

  /**
   * Switches to another language. Its texts are loaded first, because without them the screens
   * would be Chinese for a moment.
   */
  async function apply(next: string): Promise<void> {
    preference = next;
    const locale = resolve(next);
    if (loaders.has(locale)) {
      notify();
      const isLoaded = await load(locale);
      if (!isLoaded || preference !== next) return;
    }
    current = locale;
    sync(current).catch(() => {});
    notify();
  }

  async function load(locale: string): Promise<boolean> {
    try {
      const texts = await loaders.get(locale)?.();
      catalogs.set(locale, { ...texts, ...catalogs.get(locale) });
      loaders.delete(locale);
      return true;
    } catch (error) {
      console.warn('[i18n] 语言文本加载失败,保持当前语言:', messageOf(error));
      return false;
    }
  }

  return {
    /** Returns the Chinese text if there is no translation. Without `params`, placeholders stay. */
    t(text: string, params?: TextParams, locale = current): string {
      const translated =
        (params && entryOf(locale, forOne(text, params))) ??
        entryOf(locale, text) ??
        entryOf(SOURCE_LOCALE, text) ??
        text;
      return params ? fill(translated, params) : translated;
    },

    /** Translates a text if it can be translated. Others, such as names, are returned unchanged. */
    lookup: (text: string, locale = current): string =>
      text === '' ? text : (entryOf(locale, text) ?? text),

    currentLocale: () => current,
    currentPref: () => preference,

    subscribeLocale(listener: () => void): () => void {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },

    /** Applies the stored language preference. Never fails. */
    async initLocale(): Promise<string> {
      const stored = await ports.readPreference().catch(() => null);
      await apply(stored || preference);
      return current;
    },

    /** The new language applies as soon as its texts are loaded. Never fails. */
    async setLocalePref(next: string): Promise<void> {
      const applied = apply(next);
      await ports.writePreference(next).catch(() => {});
      await applied;
    },

    registerCatalog(locale: string, catalog: Catalog): void {
      catalogs.set(locale, catalog);
      loaders.delete(locale);
      if (locale === current) notify();
    },

    allCatalogs: () => [...catalogs.values()],
  };
}

/**
 * If a number is 1, returns the key of the singular, which many languages need: "{n} 名成员" becomes
 * "1 名成员".
 */
const forOne = (text: string, params: TextParams): string =>
  text.replace(/\{(\w+)\}/g, (placeholder, name) => (params[name] === 1 ? '1' : placeholder));

/**
 * A name whose letters run against the text would take the numbers beside it along: in Arabic,
 * "Ada · 02:24 · 3" would end with "Ada". So marks isolate it.
 */
function fill(text: string, params: TextParams): string {
  const against = LEFTWARD.test(text) ? RIGHTWARD : LEFTWARD;
  return text.replace(/\{([A-Za-z0-9_]+)\}/g, (placeholder, name) => {
    if (!Object.hasOwn(params, name)) return placeholder;
    const value = String(params[name]);
    return against.test(value) ? `\u2068${value}\u2069` : value;
  });
}
