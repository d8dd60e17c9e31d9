import { logFailure } from '@/lib/errors';
import { preparePoseidon } from '@/platform/primitives/poseidon';
import {
  generateEphemeralKey,
  generateRandomness,
  generateSalt,
  type KeyPair,
} from '@/services/crypto';
import { bytesToHex } from '@/services/store/bytes';
import { computeNonce, type OidcKind } from './account-seed';

/**
 * Until when the proof of a sign-in is valid, as the number that the login circuit uses in place of
 * a time.
 */
const DEFAULT_MAX_EPOCH = 142;

/**
 * The key pair for one sign-in, whose token only works with this key, and the numbers from which
 * the sign-in's proof is made. Texts are decimal numbers.
 */
export interface ZkMaterial {
  /**
   * A new key pair for this sign-in. `ephPkHi` and `ephPkLo` are the two halves of its public key.
   */
  eph: KeyPair & { ephPkHi: string; ephPkLo: string };
  randomness: string;
  salt: string;
  maxEpoch: number;
  /** The sign-in page of Google or Apple must include this value in the id token. */
  nonce: string;
}

export interface ProveInput {
  jwt: string;
  ephPk: string;
  maxEpoch: number;
  randomness: string;
  salt: string;
  kind: OidcKind;
}

/** Loads the constants for hashing in advance, so that the sign-in doesn't have to wait. */
export function prepareHashes(): void {
  preparePoseidon().catch(logFailure('[poseidon] 常量未载入(首次用到时现算):'));
}

export function prepareZkMaterial(maxEpoch = DEFAULT_MAX_EPOCH): ZkMaterial {
  // Prepares the hashes that are needed as soon as the sign-in has brought a token. The nonce below
  // is hashed at once, without waiting for that.
  prepareHashes();
  const eph = generateEphemeralKey();
  const randomness = generateRandomness();
  return {
    eph,
    randomness,
    salt: generateSalt(),
    maxEpoch,
    nonce: computeNonce(eph.ephPkHi, eph.ephPkLo, maxEpoch, randomness),
  };
}

export const buildProveInput = (
  { eph, maxEpoch, randomness, salt }: ZkMaterial,
  jwt: string,
  kind: OidcKind = 'google',
): ProveInput => ({ jwt, ephPk: bytesToHex(eph.publicKey), maxEpoch, randomness, salt, kind });
