import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js';
import { primitives } from '@/platform/primitives';

/** Both give lower-case hex. */
export interface LockCrypto {
  sha256(text: string): string;
  randomBytes(count: number): string;
}

const lockCrypto: LockCrypto = {
  sha256: (text) => bytesToHex(primitives.sha256(utf8ToBytes(text))),
  randomBytes: (count) => bytesToHex(primitives.randomBytes(count)),
};

/** `null` would mean that the module can't be loaded; without this one, though, nothing starts. */
export const cryptoMod = (): LockCrypto | null => lockCrypto;
