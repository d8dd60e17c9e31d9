import { utf8ToBytes } from '@noble/hashes/utils.js';
import { canonicalDid, type Did } from '@/lib/did';
import { didFromSeed } from '@/services/crypto/did-seed';
import {
  bytesToFieldBE,
  fieldToHex,
  hashBytesToFieldWithLen,
  mimcHash,
  poseidon,
} from '@/services/crypto/field-hash';
import { thresholdIndexOidc as rawIndexOidc } from '@/services/crypto/threshold';
import { walletHexToBytes } from '@/services/store/bytes';

// The functions in this file calculate which identity belongs to a credential. The zero-knowledge
// circuits that check a login calculate the same numbers, so the results must not change.

export type OidcKind = 'google' | 'apple';

const KIND_TAGS = { google: 1n, apple: 2n, wallet: 3n };
const CLAIM_WIDTHS = { sub: 330, aud: 120, iss: 120 };
const APPLE_AUDIENCE = 'com.orvantel.quenda';
const APPLE_AUDIENCES = [APPLE_AUDIENCE, 'com.orvantel.quenda.services'];

/**
 * The audience in a sign-in token names the app that the token is for. This app has two names with
 * Apple. The identity is always calculated from the same one, so that both lead to the same
 * identity.
 */
export const canonicalOidcAud = (kind: OidcKind, aud: string): string =>
  kind === 'apple' && APPLE_AUDIENCES.includes(aud) ? APPLE_AUDIENCE : aud;

/**
 * The nonce of a sign-in token, which binds it to the temporary public key of this login. The
 * result and all arguments that are texts are decimal numbers.
 */
export const computeNonce = (
  ephPkHi: string,
  ephPkLo: string,
  maxEpoch: number,
  randomness: string,
): string => String(poseidon([ephPkHi, ephPkLo, maxEpoch, randomness].map(BigInt)));

export const accountSeedOidc = (
  kind: OidcKind,
  sub: string,
  aud: string,
  iss: string,
  salt: bigint,
): bigint =>
  poseidon([
    KIND_TAGS[kind],
    hashClaim(sub, CLAIM_WIDTHS.sub),
    hashClaim(canonicalOidcAud(kind, aud), CLAIM_WIDTHS.aud),
    hashClaim(iss, CLAIM_WIDTHS.iss),
    salt,
  ]);

/** The name under which the servers store the identity's backup. */
export const thresholdIndexOidc = (
  kind: OidcKind,
  sub: string,
  aud: string,
  iss: string,
): Uint8Array => rawIndexOidc(kind, sub, canonicalOidcAud(kind, aud), iss);

export const accountSeedWallet = (address: string, salt: bigint): bigint =>
  mimcHash([KIND_TAGS.wallet, bytesToFieldBE(walletHexToBytes(address)), salt]);

export const didFromAccountSeed = (seed: bigint): Did =>
  canonicalDid(didFromSeed(fieldToHex(seed)));

const hashClaim = (claim: string, width: number) =>
  hashBytesToFieldWithLen(utf8ToBytes(claim), width);
