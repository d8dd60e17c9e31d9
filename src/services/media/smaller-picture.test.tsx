import { expect, test } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { imageSize } from '@/platform/media/image';
import { primitives } from '@/platform/primitives';
import { fileSystem } from '@/platform/storage/file-system';
import { avatarKey } from '@/services/avatar/avatar-ref';
import { createAvatarDownload, removeIfFalse } from '@/services/avatar/create-avatar-download';
import { sealMedia } from '@/services/crypto/media';
import { bytesToB64, bytesToHex } from '@/services/store/bytes';
import { createImageTransfer } from './access/image-transfer';

/** A grey square. Each 64 of its pixels take two bits, both zero, so it is made and drawn quickly. */
function jpeg(side: number): Uint8Array {
  const [high, low] = [side >> 8, side & 0xff];
  const codes = [1, ...Array(16).fill(0)];
  return Uint8Array.from([
    ...[0xff, 0xd8, 0xff, 0xdb, 0, 67, 0, ...Array(64).fill(1)],
    ...[0xff, 0xc0, 0, 11, 8, high, low, high, low, 1, 1, 0x11, 0],
    ...[0xff, 0xc4, 0, 20, 0, ...codes, 0xff, 0xc4, 0, 20, 0x10, ...codes],
    ...[0xff, 0xda, 0, 8, 1, 1, 0, 0, 63, 0],
    ...new Uint8Array(Math.ceil(side / 8) ** 2 / 4 + 1),
    ...[0xff, 0xd9],
  ]);
}

const addressOf = (bytes: Uint8Array) => URL.createObjectURL(new Blob([Uint8Array.from(bytes)]));
const widthOf = async (file: string | null) => (await imageSize(file ?? '')).width;

test('a large picture of a person is kept small, and is still known as theirs', async () => {
  const bytes = jpeg(3000);
  const key = avatarKey(bytesToHex(primitives.sha256(bytes)));
  const { downloadAvatar, copyAvatar } = createAvatarDownload({
    loadImage: async () => ({ imageSize }),
    presignMedia: async () => addressOf(bytes),
  });
  const { signal } = new AbortController();
  const [file, copy] = [`${fileSystem.cacheFolder}seen`, `${fileSystem.cacheFolder}copy`];
  await downloadAvatar(file, key, signal);
  await copyAvatar(file, copy, key, signal);
  expect(await widthOf(copy)).toBe(1280);
  expect(await removeIfFalse(copy, key)).toBe(false);
  expect(await removeIfFalse(copy, avatarKey('0'.repeat(64)))).toBe(true);
});

test.each([
  ['a preview of 9 million pixels', 3000, true, 1280],
  ['a photo of as many', 3000, false, 3000],
  ['a photo of 51 million', 7200, false, 4096],
])('%s is kept with a width of its own kind', async (_, side, isSmall, width) => {
  const { ciphertext, ref } = sealMedia(jpeg(side));
  const { resolveImage } = createImageTransfer({ presignMedia: async () => addressOf(ciphertext) });
  const keys = { ...ref, ck: bytesToB64(ref.ck), nonce: bytesToB64(ref.nonce) };
  const load = () => resolveImage(canonicalDid('a'.repeat(32)), keys, { isSmall });
  const file = await load();
  expect(await widthOf(file)).toBe(width);
  // It is found again, instead of being taken for damaged.
  expect(await load()).toBe(file);
});
