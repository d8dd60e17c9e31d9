import type { Primitives } from './contract';
import { primitives } from './primitives';

type Options = Parameters<Primitives['xchacha20poly1305']['seal']>[1];

/** `xchacha20poly1305` and `sha256` for what may be large: the page goes on meanwhile. */
export const largeBoxes = {
  seal: async (plaintext: Uint8Array, options: Options): Promise<Uint8Array> =>
    primitives.xchacha20poly1305.seal(plaintext, options),
  open: async (sealed: Uint8Array, options: Options): Promise<Uint8Array> =>
    primitives.xchacha20poly1305.open(sealed, options),
  sha256: async (data: Uint8Array): Promise<Uint8Array> => primitives.sha256(data),
};
