import { bytesToHex } from '@noble/hashes/utils.js';
import { primitives } from './primitives';

export interface LargeBoxOptions {
  key: Uint8Array;
  nonce: Uint8Array;
  associatedData?: Uint8Array;
  /** Whether the passed bytes may be unusable afterwards. This saves a copy. */
  consume?: boolean;
}

/**
 * Encrypts large files with `xchacha20poly1305` and computes the SHA-256 of the encrypted bytes in
 * hex. In the browser this doesn't block the page.
 */
export const largeBoxes = {
  async seal(
    plaintext: Uint8Array,
    options: LargeBoxOptions,
  ): Promise<{ bytes: Uint8Array; sha256: string }> {
    const bytes = primitives.xchacha20poly1305.seal(plaintext, options);
    return { bytes, sha256: bytesToHex(primitives.sha256(bytes)) };
  },

  /**
   * The result has no `bytes` if `sha256` isn't the hash of `sealed`. Rejects if the bytes can't be
   * decrypted.
   */
  async open(
    sealed: Uint8Array,
    sha256: string,
    options: LargeBoxOptions,
  ): Promise<{ bytes?: Uint8Array }> {
    if (bytesToHex(primitives.sha256(sealed)) !== sha256) return {};
    return { bytes: primitives.xchacha20poly1305.open(sealed, options) };
  },
};
