import { getLocales } from 'expo-localization';

/** The language in the system's settings as it names it, such as "zh-Hant-TW". */
export function systemLocale(): string | null {
  return getLocales()[0]?.languageTag ?? null;
}

/**
 * Tells the native side which language the app shows, or that the notification preferences have
 * changed. Does nothing while the app has no native side of its own.
 */
export async function syncPreferredLocalization(
  _locale: string | null,
  _preferencesChanged?: boolean,
): Promise<void> {}
