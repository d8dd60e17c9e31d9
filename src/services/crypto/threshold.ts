import { numberToBytesBE } from '@noble/curves/utils.js';
import { concatBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { primitives } from '@/platform/primitives';
import { requireNatural } from './checks';
import { CryptoError } from './errors';
import { ed25519Sign, type KeyPair, toX25519Pair } from './primitives';
import { sealedBoxOpen } from './sealed-box';
import type { ShamirShare } from './shamir';

// This file prepares requests to the nodes that each store one share of the key of an identity's
// backup, and decrypts their answers.

/** The length of a share in bytes: the byte `x`, followed by the 32 bytes of `y`. */
const SHARE_LENGTH = 33;
const SEPARATOR = Uint8Array.of(0);
const EPHEMERAL_SIGNATURE_TAG = utf8ToBytes('quenda.threshold.v2/sig_eph');

/**
 * Decrypts the answer of a node, which is encrypted with the X25519 form of the key that signed the
 * request.
 */
export function openThresholdShare(sealed: Uint8Array, signer: KeyPair): ShamirShare {
  const { publicKey, secretKey } = toX25519Pair(signer);
  const share = sealedBoxOpen(publicKey, secretKey, sealed);
  if (share.length !== SHARE_LENGTH) {
    throw new CryptoError('INVALID_INPUT', `分片明文长度非法：${share.length}（期望 33）。`);
  }
  const x = share[0] as number;
  // With `x` = 0, the secret restored from all shares would be the `y` of this one, so a single
  // node could choose the secret.
  if (x === 0) throw new CryptoError('INVALID_INPUT', '分片求值点 x 不得为 0。');
  return { x, y: share.slice(1) };
}

export const thresholdIndexOidc = (
  kind: string,
  sub: string,
  aud: string,
  iss: string,
): Uint8Array =>
  primitives.sha256(
    concatBytes(
      utf8ToBytes(kind),
      SEPARATOR,
      utf8ToBytes(sub),
      SEPARATOR,
      utf8ToBytes(aud),
      SEPARATOR,
      utf8ToBytes(iss),
    ),
  );

export const thresholdIndexWallet = (address: Uint8Array): Uint8Array =>
  primitives.sha256(concatBytes(utf8ToBytes('wallet'), SEPARATOR, address));

/**
 * The hash in the text that users sign with their wallet, to prove that it is theirs. It covers the
 * public key with which the nodes encrypt their answers.
 */
export function thresholdWalletChallenge(
  { publicKey }: KeyPair,
  maxEpoch: number,
  randomness: Uint8Array,
): Uint8Array {
  requireNatural('max_epoch', maxEpoch);
  return primitives.keccak256(concatBytes(publicKey, numberToBytesBE(maxEpoch, 8), randomness));
}

export const thresholdEphSig = (ephemeral: KeyPair, data: Uint8Array): Uint8Array =>
  ed25519Sign(
    ephemeral,
    primitives.sha256(concatBytes(EPHEMERAL_SIGNATURE_TAG, ephemeral.publicKey, data)),
  );
