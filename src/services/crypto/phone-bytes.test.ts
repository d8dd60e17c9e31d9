import { expect, test, vi } from 'vitest';
import { primitives } from '@/platform/primitives/primitives.ts';

// The package for phones has the same functions as Node's `crypto`, and also returns `Buffer`
// objects.
vi.mock('react-native-quick-crypto', async () => {
  const crypto = await import('node:crypto');
  const hkdfSync = (...request: Parameters<typeof crypto.hkdfSync>) =>
    Buffer.from(crypto.hkdfSync(...request));
  return { ...crypto, hkdfSync, Buffer, Ed: class {} };
});

const key = new Uint8Array(32).fill(1);

test.each([
  ['random bytes', primitives.randomBytes(32)],
  ['a hash', primitives.sha256(key)],
  ['a code', primitives.hmacSha256(key, key)],
  ['a derived key', primitives.hkdfSha256(key, { salt: key, info: key, length: 32 })],
])('on phones, too, a copy of %s can be wiped', (_, bytes) => {
  bytes.slice().fill(0);
  expect(bytes.some((byte) => byte !== 0)).toBe(true);
});
