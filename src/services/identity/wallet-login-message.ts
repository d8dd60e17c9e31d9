import { bytesToHex } from '@noble/hashes/utils.js';

const KEY_LENGTH = 32;
const EPOCH_DIGITS = 10;

/**
 * The fixed number that each registration with a wallet sends as the end of its proof's validity.
 */
export const WALLET_MAX_EPOCH = 142;

/**
 * The text that the user signs with the wallet to create an identity. It must not change, because
 * the zero-knowledge circuit that checks the signature compares it byte by byte.
 */
export function walletLoginMessage(ephPk: Uint8Array, maxEpoch: number): string {
  if (ephPk.length !== KEY_LENGTH) throw new Error('eph_pk must be 32 bytes');
  if (!Number.isInteger(maxEpoch) || maxEpoch < 0 || maxEpoch >= 10 ** EPOCH_DIGITS) {
    throw new Error('max_epoch must be an integer between 0 and 9999999999');
  }
  return [
    'Use this signature to verify the core process of creating a DID identity for your wallet address.',
    '',
    `eph_pk:${bytesToHex(ephPk)}`,
    `max_epoch:${String(maxEpoch).padStart(EPOCH_DIGITS, '0')}`,
  ].join('\n');
}
