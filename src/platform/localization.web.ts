import type * as Phones from './localization';

export const systemLocale: typeof Phones.systemLocale = () => navigator.language || null;

/** Sets the page's language, in which screen readers read it aloud. */
export const syncPreferredLocalization: typeof Phones.syncPreferredLocalization = async (
  locale,
) => {
  if (locale) document.documentElement.lang = locale;
};
