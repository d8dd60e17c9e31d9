import { type Did, didHex } from '@/lib/did';
import { kvGet, kvSet } from '@/state/persist';

/** Remembers for each pair of people that the offer to add a contact was turned down. */
export const strangerBannerKey = (selfDid: Did, peerDid: Did): string =>
  `stranger-banner.${didHex(selfDid)}.${didHex(peerDid)}`;

export const readStrangerBannerDismissed = (key: string) => kvGet(key);

export const dismissStrangerBanner = (key: string): Promise<void> => kvSet(key, true);
