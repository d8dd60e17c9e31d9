import { type Did, didHex } from '@/lib/did';
import { kvGet, kvSet } from '@/state/persist';

/** The key under which the app remembers that the user declined to add this peer as a contact. */
export const strangerBannerKey = (selfDid: Did, peerDid: Did): string =>
  `stranger-banner.${didHex(selfDid)}.${didHex(peerDid)}`;

export const readStrangerBannerDismissed = (key: string) => kvGet(key);

export const dismissStrangerBanner = (key: string): Promise<void> => kvSet(key, true);
