import { concatBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { toString as toText } from 'uint8arrays/to-string';
import { primitives } from '@/platform/primitives';
import { CryptoError } from './errors';
import {
  ed25519KeyPair,
  ed25519Sign,
  ed25519Verify,
  holds,
  type KeyPair,
  x25519KeyPair,
} from './primitives';

const PSEUDONYM_LENGTH = 5;

/** The keys of a member in one private group. They can't be linked to the member's DID. */
export interface GroupIdentity {
  /** Signs the member's requests and messages. */
  sign: KeyPair;
  /** Decrypts group keys that were sent to the member. */
  box: KeyPair;
}

export const generateGroupIdentity = (): GroupIdentity => ({
  sign: ed25519KeyPair(),
  box: x25519KeyPair(),
});

export function deriveGroupPseudonym(
  label: string,
  bytes: Uint8Array,
  length = PSEUDONYM_LENGTH,
): string {
  if (!Number.isInteger(length) || length <= 0) {
    throw new CryptoError('INVALID_INPUT', `派生序列串长度须为正整数，收到 ${length}。`);
  }
  const digest = primitives.sha256(concatBytes(utf8ToBytes(label), bytes));
  return toText(digest, 'base32').slice(0, length);
}

export const deriveIdenticonSeed = (bytes: Uint8Array): Uint8Array => primitives.sha256(bytes);

/**
 * Signs a message with a member's key for one group, so that the signature doesn't tell the
 * member's DID.
 */
export function anonSign(secretKey: Uint8Array, message: Uint8Array): Uint8Array {
  const { publicKey } = primitives.ed25519.keyPairFromSeed(secretKey);
  return ed25519Sign({ secretKey, publicKey }, message);
}

export const anonVerify = (
  publicKey: Uint8Array,
  message: Uint8Array,
  signature: Uint8Array,
): boolean => holds(() => ed25519Verify(signature, message, publicKey));
