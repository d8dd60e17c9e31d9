import type * as Phones from './localization';

export const systemLocale: typeof Phones.systemLocale = () => navigator.language || null;

/** Screen readers read the page aloud in this language. */
export const syncPreferredLocalization: typeof Phones.syncPreferredLocalization = async (
  locale,
) => {
  if (locale) document.documentElement.lang = locale;
};
