import { getLocales } from 'expo-localization';

/** The language in the system's settings, such as "zh-Hant-TW". */
export function systemLocale(): string | null {
  return getLocales()[0]?.languageTag ?? null;
}

/**
 * Would tell native code of the app that its language or the notification settings have changed.
 * Does nothing yet, because the app has no such code.
 */
export async function syncPreferredLocalization(
  _locale: string | null,
  _preferencesChanged?: boolean,
): Promise<void> {}
