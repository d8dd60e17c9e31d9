import { hexToBytes } from '@noble/hashes/utils.js';
import type { Did } from '@/lib/did';
import { deriveRemarkKey, type KeyPair, signPayload, verifyPayloadSig } from '@/services/crypto';
import { toHex, utf8 } from '@/services/store/bytes';
import type { PairRecoveryKey } from './pair-app-data';
import { type PairQrOffer, requestsRecoveryKey } from './pair-session';

/** The new device can't derive the account data key, having no account key. */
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

/** Refuses a key that nobody asked for, or that isn't the identity's. */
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

/** Ties the key to the identity and to one offer. */
export const recoverySigningBytes = (did: Did, { sigD2 }: PairQrOffer, pdk: string): Uint8Array =>
  utf8(JSON.stringify(['kelbo:pair-recovery:v1', did, sigD2, pdk]));
