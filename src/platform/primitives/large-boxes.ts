import { bytesToHex } from '@noble/hashes/utils.js';
import { primitives } from './primitives';

export interface LargeBoxOptions {
  key: Uint8Array;
  nonce: Uint8Array;
  associatedData?: Uint8Array;
  /** The bytes are not needed any more, and may be gone afterwards. Saves a copy. */
  consume?: boolean;
}

/**
 * `xchacha20poly1305` for what may be large, with the SHA-256 of the sealed bytes in hex. In the
 * browser the page goes on meanwhile.
 */
export const largeBoxes = {
  async seal(
    plaintext: Uint8Array,
    options: LargeBoxOptions,
  ): Promise<{ bytes: Uint8Array; sha256: string }> {
    const bytes = primitives.xchacha20poly1305.seal(plaintext, options);
    return { bytes, sha256: bytesToHex(primitives.sha256(bytes)) };
  },

  /** Without bytes when the hash is another one. Fails when the box can't be opened. */
  async open(
    sealed: Uint8Array,
    sha256: string,
    options: LargeBoxOptions,
  ): Promise<{ bytes?: Uint8Array }> {
    if (bytesToHex(primitives.sha256(sealed)) !== sha256) return {};
    return { bytes: primitives.xchacha20poly1305.open(sealed, options) };
  },
};
