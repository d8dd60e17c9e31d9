import { bytesToNumberBE } from '@noble/curves/utils.js';
import { ed25519KeyPair, randomBytes } from './primitives';

/**
 * The length of half a public key in bytes. Keys are split, because a whole one may be too large
 * for the numbers of the circuits that check a login.
 */
const HALF_KEY_LENGTH = 16;

/**
 * Creates the key for a single login. The two halves of its public key are also returned as
 * numbers, because the nonce is calculated from them.
 */
export function generateEphemeralKey() {
  const { secretKey, publicKey } = ed25519KeyPair();
  return {
    secretKey,
    publicKey,
    ephPkHi: decimal(publicKey.subarray(0, HALF_KEY_LENGTH)),
    ephPkLo: decimal(publicKey.subarray(HALF_KEY_LENGTH)),
  };
}

export const generateRandomness = (): string => decimal(randomBytes(HALF_KEY_LENGTH));

export const generateSalt = generateRandomness;

const decimal = (bytes: Uint8Array): string => bytesToNumberBE(bytes).toString();
