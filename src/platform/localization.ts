import { getLocales } from 'expo-localization';

/** The language in the system's settings, such as "zh-Hant-TW". */
export function systemLocale(): string | null {
  return getLocales()[0]?.languageTag ?? null;
}

/**
 * Tells the native side that the app's language or the notification settings have changed. Does
 * nothing as long as the app has no native side of its own.
 */
export async function syncPreferredLocalization(
  _locale: string | null,
  _preferencesChanged?: boolean,
): Promise<void> {}
