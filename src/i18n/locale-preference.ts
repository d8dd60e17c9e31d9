import { kvGet, kvSet } from '@/state/persist';

const KEY = 'ui.lang.v1';

/** "system" or a locale's code; null when nothing was chosen. */
export async function readLocalePreference(): Promise<string | null> {
  const stored = await kvGet(KEY);
  return typeof stored === 'string' && stored ? stored : null;
}

export const writeLocalePreference = (preference: string): Promise<void> => kvSet(KEY, preference);
