import type { Did } from '@/lib/did';
import { refreshPrivacyPrefs } from './privacy-prefs';

/**
 * Reloads the identity's privacy and notification settings, which other devices may have changed.
 */
export async function refreshAccountPrefs(did: Did): Promise<void> {
  const notifyPrefs = import('./notify-prefs');
  await Promise.all([
    refreshPrivacyPrefs(did),
    notifyPrefs.then(({ refreshNotifyPrefs }) => refreshNotifyPrefs(did)),
  ]);
}
