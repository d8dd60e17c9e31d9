import { expect, test } from 'vitest';

test('a runtime without functions for hexadecimal digits gets them', async () => {
  Reflect.deleteProperty(Uint8Array.prototype, 'toHex');
  Reflect.deleteProperty(Uint8Array, 'fromHex');
  await import('./hex');

  const bytes = Uint8Array.from({ length: 256 }, (_, byte) => byte);
  const hex = Buffer.from(bytes).toString('hex');
  expect(bytes.subarray(1).toHex()).toBe(hex.slice(2));
  expect(Uint8Array.fromHex(hex.toUpperCase())).toEqual(bytes);
  for (const text of ['abc', '0x', ' 1', '1g'])
    expect(() => Uint8Array.fromHex(text)).toThrow(SyntaxError);
});
