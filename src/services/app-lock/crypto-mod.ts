import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js';
import { primitives } from '@/platform/primitives';

/** Both functions return lower-case hex digits. */
export interface LockCrypto {
  sha256(text: string): string;
  randomBytes(count: number): string;
}

const lockCrypto: LockCrypto = {
  sha256: (text) => bytesToHex(primitives.sha256(utf8ToBytes(text))),
  randomBytes: (count) => bytesToHex(primitives.randomBytes(count)),
};

/** Returns the functions that hash the PIN. Null only in tests. */
export const cryptoMod = (): LockCrypto | null => lockCrypto;
