import { hexToBytes } from '@noble/hashes/utils.js';
import type { Did } from '@/lib/did';
import { deriveRemarkKey, type KeyPair, signPayload, verifyPayloadSig } from '@/services/crypto';
import { toHex, utf8 } from '@/services/store/bytes';
import type { PairRecoveryKey } from './pair-app-data';
import { type PairQrOffer, requestsRecoveryKey } from './pair-session';

/**
 * Returns the account data key for a new device that has asked for it. With this key, the device
 * can read what the identity keeps on servers for itself, such as remarks about contacts. It can't
 * derive the key, because it doesn't get the account key.
 */
export function recoveryKeyFor(
  accountIk: KeyPair,
  did: Did,
  offer: PairQrOffer,
): PairRecoveryKey | undefined {
  if (!requestsRecoveryKey(offer)) return undefined;
  const key = deriveRemarkKey(accountIk);
  try {
    const pdk = toHex(key);
    return { pdk, signature: toHex(signPayload(accountIk, recoverySigningBytes(did, offer, pdk))) };
  } finally {
    key.fill(0);
  }
}

/**
 * On a new device, checks the account data key that the old device has sent. Throws if the new
 * device didn't ask for this key, or if the account key hasn't signed it.
 */
export function checkRecoveryKey(
  { pdk, signature }: PairRecoveryKey,
  did: Did,
  offer: PairQrOffer,
  accountIkPub: string,
): void {
  const signed = recoverySigningBytes(did, offer, pdk);
  if (
    !requestsRecoveryKey(offer) ||
    !verifyPayloadSig(accountIkPub, signed, hexToBytes(signature))
  ) {
    throw new Error('配对恢复凭据验证失败');
  }
}

/**
 * What the account key signs to prove that `pdk`, the key for the identity's own data on servers,
 * is genuine. It names the identity and the new device's offer, so that the signature can't be used
 * for another pairing.
 */
export const recoverySigningBytes = (did: Did, { sigD2 }: PairQrOffer, pdk: string): Uint8Array =>
  utf8(JSON.stringify(['kelbo:pair-recovery:v1', did, sigD2, pdk]));
