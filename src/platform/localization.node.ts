import type * as Phones from './localization';

export { syncPreferredLocalization } from './localization.web';

export const systemLocale: typeof Phones.systemLocale = () =>
  Intl.DateTimeFormat().resolvedOptions().locale;
