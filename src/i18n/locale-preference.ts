import { kvGet, kvSet } from '@/state/persist';
import { LOCALE_KEY } from './locales';

/** Returns "system" or a locale's code, or null if the user has chosen nothing. */
export async function readLocalePreference(): Promise<string | null> {
  const stored = await kvGet(LOCALE_KEY);
  return typeof stored === 'string' && stored ? stored : null;
}

export const writeLocalePreference = (preference: string): Promise<void> =>
  kvSet(LOCALE_KEY, preference);
