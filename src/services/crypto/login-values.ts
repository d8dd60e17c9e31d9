import { bytesToNumberBE } from '@noble/curves/utils.js';
import { ed25519KeyPair, randomBytes } from './primitives';

/** The login circuits take numbers of at most 128 bits. */
const HALF_KEY_LENGTH = 16;

/** The key of one login, its public half also as the two numbers that go into the nonce. */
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
