import type * as Phones from './localization';

export const systemLocale: typeof Phones.systemLocale = () => navigator.language || null;

export const syncPreferredLocalization: typeof Phones.syncPreferredLocalization = async () => {};
