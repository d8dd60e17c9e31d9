import { bytesToHex } from '@noble/hashes/utils.js';
import { expect, test } from 'vitest';
import { primitives } from './index';
import { largeBoxes } from './large-boxes';

test('large boxes are those of the primitives', async () => {
  const data = primitives.randomBytes(1000);
  const [key, nonce] = [primitives.randomBytes(32), primitives.randomBytes(24)];
  const options = { key, nonce, associatedData: Uint8Array.of(1) };
  const { bytes: sealed, sha256 } = await largeBoxes.seal(data, options);
  expect(sealed).toEqual(primitives.xchacha20poly1305.seal(data, options));
  expect(sha256).toBe(bytesToHex(primitives.sha256(sealed)));
  expect(data).toHaveLength(1000);

  expect((await largeBoxes.open(sealed, sha256.slice(1), options)).bytes).toBeUndefined();
  await expect(largeBoxes.open(sealed, sha256, { key, nonce })).rejects.toThrow();
  const { bytes } = await largeBoxes.open(sealed, sha256, { ...options, consume: true });
  expect(bytes).toEqual(data);
});
