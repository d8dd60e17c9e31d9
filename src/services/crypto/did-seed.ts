import { DID_ID_HEX_LENGTH, DID_METHOD, DID_SEED_SKIP_HEX } from './constants';
import { CryptoError } from './errors';

const PREFIX = `did:${DID_METHOD}:`;
const SEED_HEX_LENGTH = DID_SEED_SKIP_HEX + DID_ID_HEX_LENGTH;

export function didFromSeed(seed: string): string {
  const digits = seed.toLowerCase().replace(/^0x/, '');
  if (!/^[0-9a-f]*$/.test(digits) || digits.length < SEED_HEX_LENGTH) {
    throw new CryptoError(
      'INVALID_INPUT',
      `account_seed 必须为至少 ${SEED_HEX_LENGTH} 位十六进制串，收到长度 ${digits.length}。`,
    );
  }
  return PREFIX + digits.slice(DID_SEED_SKIP_HEX, SEED_HEX_LENGTH);
}

/**
 * Accepts a DID only with lower-case digits and without spaces. For text that users type, use
 * `lib/did`.
 */
export const isValidDid = (text: string): boolean =>
  text.startsWith(PREFIX) && /^[0-9a-f]{32}$/.test(text.slice(PREFIX.length));
