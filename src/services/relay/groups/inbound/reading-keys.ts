import { bytesToHex } from '@noble/hashes/utils.js';
import type { Did } from '@/lib/did';
import { isKeyConfirmed, keysToTry } from '@/services/groups/keys/unconfirmed-keys';

/**
 * Remembers with which keys the messages that wait for a key were last read. While a group's key
 * may be false, texts that it doesn't decrypt wait for the right one. Any member can write a text
 * that no key decrypts, and then each pull would read everything after it again.
 */
export function createReadingKeys() {
  const lastKeys = new Map<string, string>();

  /** Whether a key of the epoch has arrived or been confirmed since the last call. */
  return async function isKeyNew(did: Did, groupId: string, epoch: number): Promise<boolean> {
    const keys = (await keysToTry(did, groupId, epoch)).map(bytesToHex).sort();
    const state = [...keys, await isKeyConfirmed(did, groupId, epoch)].join();
    const place = `${did}/${groupId}/${epoch}`;
    if (keys.length === 0 || lastKeys.get(place) === state) return false;
    lastKeys.set(place, state);
    return true;
  };
}
