import { expect, test } from 'vitest';
import { primitives } from './index';
import { largeBoxes } from './large-boxes';

test('does what the primitives do', async () => {
  const [data, key, nonce] = [1000, 32, 24].map(primitives.randomBytes) as [
    Uint8Array,
    Uint8Array,
    Uint8Array,
  ];
  const options = { key, nonce, associatedData: Uint8Array.of(1) };
  const sealed = await largeBoxes.seal(data, options);
  expect(sealed).toEqual(primitives.xchacha20poly1305.seal(data, options));
  expect(await largeBoxes.sha256(data)).toEqual(primitives.sha256(data));
  expect(await largeBoxes.open(sealed, options)).toEqual(data);
  await expect(largeBoxes.open(sealed, { key, nonce })).rejects.toThrow();
  expect(data).toHaveLength(1000);
});
