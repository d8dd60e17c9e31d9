import type { Primitives } from './contract';
import { primitives } from './primitives';

export interface LargeBoxOptions
  extends Omit<Parameters<Primitives['xchacha20poly1305']['seal']>[1], never> {
  /** The bytes are no longer needed, and may be gone afterwards. Saves the thread a copy. */
  consume?: boolean;
}

/**
 * `xchacha20poly1305` for what may be large, with the SHA-256 of the sealed bytes: in the browser
 * the page goes on meanwhile.
 */
export const largeBoxes = {
  async seal(plaintext: Uint8Array, options: LargeBoxOptions) {
    const sealed = primitives.xchacha20poly1305.seal(plaintext, options);
    return { sealed, sha256: primitives.sha256(sealed) };
  },

  /** Null when the hash is another one. Fails when the box can't be opened. */
  async open(
    sealed: Uint8Array,
    sha256: Uint8Array,
    options: LargeBoxOptions,
  ): Promise<Uint8Array | null> {
    const found = primitives.sha256(sealed);
    if (found.some((byte, index) => byte !== sha256[index])) return null;
    return primitives.xchacha20poly1305.open(sealed, options);
  },
};
