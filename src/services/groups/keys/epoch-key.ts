import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import { parseSecretJson } from '@/lib/secret-json';

/**
 * A group key or an announcement key, with the epoch by which messages and announcements name it.
 */
export interface EpochKey {
  epoch: number;
  key: Uint8Array;
}

// The key that encrypts a group's announcement, as text: {"e": epoch, "k": 64 lower-case hex
// digits}. It is stored and sent in this form, which therefore must never change.

export const encodeEpochKey = ({ epoch, key }: EpochKey): string =>
  JSON.stringify({ e: epoch, k: bytesToHex(key) });

/** Null if a field is wrong. Fails if the text is no JSON. */
export function decodeEpochKey(text: string): EpochKey | null {
  const { e: epoch, k: key } = Object(parseSecretJson(text));
  const isKey = typeof epoch === 'number' && typeof key === 'string' && /^[0-9a-f]{64}$/.test(key);
  return isKey ? { epoch, key: hexToBytes(key) } : null;
}
