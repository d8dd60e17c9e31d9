import type { Did } from '@/lib/did';
import { refreshPrivacyPrefs } from './privacy-prefs';

/** Takes over whom another own device lets in, and of what the identity wants to be notified now. */
export async function refreshAccountPrefs(did: Did): Promise<void> {
  const notifyPrefs = import('./notify-prefs');
  await Promise.all([
    refreshPrivacyPrefs(did),
    notifyPrefs.then(({ refreshNotifyPrefs }) => refreshNotifyPrefs(did)),
  ]);
}
