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

/** Until when the proof of a sign-in counts. */
const DEFAULT_MAX_EPOCH = 142;

/** Made for one sign-in, whose token is then good for the key in here alone. Numbers are decimal texts. */
export interface ZkMaterial {
  /** With the halves of its public key as numbers. */
  eph: KeyPair & { ephPkHi: string; ephPkLo: string };
  randomness: string;
  salt: string;
  maxEpoch: number;
  /** What the sign-in page has to put into the token. */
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

/** To be called before people come to a sign-in, which then doesn't have to stop for its hashes. */
export function prepareHashes(): void {
  preparePoseidon().catch(logFailure('[poseidon] 常量未载入(首次用到时现算):'));
}

export function prepareZkMaterial(maxEpoch = DEFAULT_MAX_EPOCH): ZkMaterial {
  // What the token says will be hashed too.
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
