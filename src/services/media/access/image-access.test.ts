import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { fileSystem } from '@/platform/storage/file-system';
import type { FrameMediaRef } from '@/services/chat/codecs/media-items';
import { sealMedia } from '@/services/crypto/media';
import { cachedImage, saveCachedImage } from '@/services/media/image-cache';
import { mediaKey } from '@/services/media/objects/media-gateway';
import { playMediaStore, refuses } from '@/services/media/transfer/store-fixture';
import { bytesToB64 } from '@/services/store/bytes';
import { createIdentityContext } from '@/state/identity-context';
import { createImageAccess } from './create-image-access';
import { createImageTransfer } from './image-transfer';

const ANN = canonicalDid('a'.repeat(32));

let store: Awaited<ReturnType<typeof playMediaStore>>;
beforeAll(async () => {
  store = await playMediaStore();
});
afterAll(() => store.stop());

/** Random bytes. The first one is 1, so that they never look like the beginning of an SVG. */
const anyPicture = () => crypto.getRandomValues(new Uint8Array(5000)).fill(1, 0, 1);

function setUp(picture = anyPicture()) {
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  store.asked.length = 0;
  const identity = createIdentityContext();
  identity.setCurrentIdentity(ANN);
  const { resolveImage } = createImageTransfer(store);
  const access = createImageAccess({ identity, resolveImage });

  const { ciphertext, ref: keys } = sealMedia(picture);
  const { ck, nonce, sha256, size } = keys;
  const ref: FrameMediaRef = { ck: bytesToB64(ck), nonce: bytesToB64(nonce), sha256, size };
  const put = (bytes: Uint8Array) => store.objects.set(mediaKey(sha256), Buffer.from(bytes));
  put(ciphertext);
  const isPicture = (uri: string | null) =>
    !!uri && Buffer.compare(fileSystem.read(uri), picture) === 0;
  return { ...access, identity, warn, ref, ciphertext, put, isPicture };
}

const leftovers = () =>
  fileSystem.list(fileSystem.cacheFolder).filter((name) => /^(mdl|image-download)-/.test(name));

test('a picture is fetched once for all who ask, though the server is busy, and is there afterwards', async () => {
  const { resolveImageUri, invalidateImage, ref, isPicture } = setUp();
  expect(await resolveImageUri(ref, undefined, { download: false })).toBeNull();
  expect(store.asked).toEqual([]);

  store.faults.push(refuses(503));
  const leaving = new AbortController();
  const left = resolveImageUri(ref, undefined, { signal: leaving.signal });
  const onProgress = vi.fn();
  const staying = resolveImageUri(ref, undefined, { onProgress });
  leaving.abort();
  await expect(left).rejects.toThrow('ERR_IMAGE_CANCELLED');
  expect(isPicture(await staying)).toBe(true);
  expect(store.asked).toHaveLength(2);
  expect(Math.max(...onProgress.mock.calls.flat())).toBeLessThan(1);

  expect(isPicture(await resolveImageUri(ref, undefined, { download: false }))).toBe(true);
  await invalidateImage(ref);
  expect(await resolveImageUri(ref, undefined, { download: false })).toBeNull();
  expect(leftovers()).toEqual([]);
});

test('what the server changed, cut or swelled is neither shown nor kept', async () => {
  const { resolveImageUri, ref, ciphertext, put, warn } = setUp();
  const read = vi.spyOn(fileSystem, 'readAsync');
  const wrongSize = { code: 'ERR_IMAGE_SIZE' };
  put(ciphertext.subarray(1));
  await expect(resolveImageUri(ref)).rejects.toMatchObject(wrongSize);
  put(new Uint8Array(9_000_000));
  await expect(resolveImageUri(ref)).rejects.toMatchObject(wrongSize);
  expect(read).not.toHaveBeenCalled();

  put(ciphertext.map((byte, index) => (index === 9 ? byte ^ 1 : byte)));
  await expect(resolveImageUri(ref)).rejects.toMatchObject({ code: 'MEDIA_DECRYPT_FAILED' });
  store.faults.push(refuses(404));
  const missing = { code: 'ERR_DOWNLOAD', status: 404, message: 'Image download HTTP 404' };
  await expect(resolveImageUri(ref)).rejects.toMatchObject(missing);
  const boundless = { ...ref, size: 2 ** 30 };
  await expect(resolveImageUri(boundless)).rejects.toMatchObject({ code: 'ERR_IMAGE_REF' });

  expect(leftovers()).toEqual([]);
  expect(JSON.stringify(warn.mock.calls)).not.toContain('127.0.0.1');
  put(ciphertext);
  expect(await resolveImageUri(ref)).toMatch(/\.img$/);
});

test.each([
  [200, true, true],
  [6000, true, false],
  [6000, false, true],
  [8000, false, false],
])(
  'a picture of %s pixels on each side, that comes by itself: %s, shows: %s',
  async (side, isSmall, shows) => {
    const png = new Uint8Array(24);
    png.set(new TextEncoder().encode('IHDR'), 12);
    png.set([0x89, 0x50, 0x4e, 0x47]);
    for (const at of [16, 20]) new DataView(png.buffer).setUint32(at, side);
    const { resolveImageUri, ref } = setUp(png);
    const uri = await resolveImageUri(ref, undefined, { isSmall }).catch(({ code }) => code);
    expect(uri).toMatch(shows ? /\.img$/ : 'ERR_IMAGE_PIXELS');
  },
);

/** The beginning of a picture of 14,000 × 14,000 pixels in the format that HEIC and AVIF share. */
const largeAs = (kind: string) =>
  `\0\0\0\x14ftypmif1\0\0\0\0${kind}\0\0\0\x14ispe\0\0\0\0${'\0\0\x36\xb0'.repeat(2)}`;

test.each([
  ['a drawing', '<svg xmlns="http://www.w3.org/2000/svg"/>'],
  ['one behind blanks', '\ufeff \n<?xml version="1.0"?><svg/>'],
  ['a packed one', '\x1f\x8b\b\0\0\0\0\0\0'],
  ['a film of 4 billion pixels', 'GIF89a\xff\xff\xff\xff'],
  [
    'a film whose first picture has them',
    `GIF89a\x01\0\x01\0\x80\0\0${'\0'.repeat(6)}!\xfe\x01x\0,\0\0\0\0\xff\xff\xff\xff`,
  ],
  ['a bitmap of 4 billion', `BM${'\0'.repeat(12)}\x28\0\0\0\0\0\x01\0\0\0\xff\xff`],
  ['a JPEG of 4 billion behind a stray byte', '\xff\xd8 \xff\xc0\0\x11\b\xff\xff\xff\xff'],
  ['an AVIF of 196 million, which no camera writes', largeAs('avif')],
  ['a photo of 4 billion', `\0\0\0\bftyp\0\0\0\x14ispe\0\0\0\0\0\x01\0\0\0\0\xff\xff`],
])('%s is no picture of a message', async (_, text) => {
  const bytes = text.includes('<') ? Buffer.from(text) : Buffer.from(text, 'latin1');
  const { resolveImageUri, ref } = setUp(new Uint8Array(bytes));
  await expect(resolveImageUri(ref)).rejects.toMatchObject({ code: 'ERR_IMAGE_PIXELS' });
});

test.each([
  ['JPEG', '\xff\xd8\xff\xc0\0\x11\b\x36\xb0\x36\xb0'],
  ['HEIC', largeAs('heic')],
])('a camera’s %s of 196 million pixels is shown', async (_, text) => {
  const { resolveImageUri, ref } = setUp(new Uint8Array(Buffer.from(text, 'latin1')));
  expect(await resolveImageUri(ref)).toMatch(/\.img$/);
});

test('a drawing that an earlier version of the app has stored is not shown', async () => {
  const drawing = new Uint8Array(Buffer.from('<svg xmlns="http://www.w3.org/2000/svg"/>'));
  const { resolveImageUri, ref } = setUp(drawing);
  await saveCachedImage(ANN, ref, drawing);
  expect(cachedImage(ANN, ref)).toBeNull();
  await expect(resolveImageUri(ref)).rejects.toMatchObject({ code: 'ERR_IMAGE_PIXELS' });
});

test('no picture crosses a change of identity', async () => {
  const { resolveImageUri, identity, ref } = setUp();
  const loading = resolveImageUri(ref);
  identity.setCurrentIdentity(null);
  identity.setCurrentIdentity(ANN);
  await expect(loading).rejects.toThrow('ERR_IMAGE_ACCOUNT_CHANGED');
  identity.setCurrentIdentity(null);
  await expect(resolveImageUri(ref)).rejects.toThrow('ERR_IMAGE_ACCOUNT_REQUIRED');
});

test('an own picture shows from where it lies until it is uploaded', async () => {
  const { resolveImageUri } = setUp();
  const empty = { ck: '', nonce: '', sha256: '', size: 0 };
  fileSystem.makeFolder(`${fileSystem.documentFolder}pending-media/`);
  fileSystem.write(`${fileSystem.documentFolder}pending-media/a.jpg`, new Uint8Array(3));
  expect(await resolveImageUri(empty, 'pending-media/a.jpg')).toMatch(/^file:.*a\.jpg$/);
  await expect(resolveImageUri(empty, 'pending-media/b.jpg')).rejects.toThrow(
    'ERR_IMAGE_LOCAL_MISSING',
  );
  expect(await resolveImageUri(undefined)).toBeNull();
});
