import { expect, test } from 'vitest';
import { MEDIA_MAX_BYTES } from './constants';
import { openLargeMedia, openMedia, sealLargeMedia, sealMedia } from './media';
import { randomBytes } from './primitives';

const failsWith = (message: RegExp) =>
  expect.objectContaining({
    code: 'MEDIA_DECRYPT_FAILED',
    message: expect.stringMatching(message),
  });

test.each([0, 1000])('seals and opens %d bytes', (size) => {
  const plaintext = randomBytes(size);
  const { ciphertext, ref } = sealMedia(plaintext);
  expect(ciphertext).toHaveLength(size + 16);
  expect(ref.size).toBe(size);
  expect(openMedia(ciphertext, ref)).toEqual(plaintext);
  expect(sealMedia(plaintext).ref.sha256).not.toBe(ref.sha256);
});

test('tells a damaged object from a wrong key', () => {
  const { ciphertext, ref } = sealMedia(randomBytes(100));
  const damaged = ciphertext.map((byte, index) => (index === 50 ? byte ^ 1 : byte));
  expect(() => openMedia(damaged, ref)).toThrow(failsWith(/^媒体密文哈希与/));
  expect(() => openMedia(ciphertext, { ...ref, sha256: ref.sha256.toUpperCase() })).toThrow(
    failsWith(/^媒体密文哈希与/),
  );
  expect(() => openMedia(ciphertext, { ...ref, ck: randomBytes(32) })).toThrow(
    failsWith(/^媒体解密失败（错 CK \/ nonce 或密文被篡改）：./),
  );
});

test('large ones open either way', async () => {
  const plaintext = randomBytes(1000);
  const { ciphertext, ref } = await sealLargeMedia(plaintext);
  expect(openMedia(ciphertext, ref)).toEqual(plaintext);
  expect(await openLargeMedia(ciphertext, ref)).toEqual(plaintext);

  const damaged = ciphertext.map((byte, index) => (index === 50 ? byte ^ 1 : byte));
  await expect(openLargeMedia(damaged, ref)).rejects.toEqual(failsWith(/^媒体密文哈希与/));
  await expect(openLargeMedia(ciphertext, { ...ref, ck: randomBytes(32) })).rejects.toEqual(
    failsWith(/^媒体解密失败/),
  );
});

test('refuses what is too large for one piece', () => {
  expect(() => sealMedia(new Uint8Array(MEDIA_MAX_BYTES + 1))).toThrow(
    '媒体明文 104857601B 超过一次性加密上限 104857600B（分块流式后置）。',
  );
});
