import { beforeEach, expect, test, vi } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { fileSystem } from '@/platform/storage/file-system';
import type { FrameMediaRef, MediaItem } from '@/services/chat/codecs/media-items';
import { bytesToB64, utf8 } from '@/services/store/bytes';
import { fileCacheKey, imageCacheKey } from './cache-keys';
import { legacyFile, prepareFileShare, readCachedFile, storeFile } from './file-cache';
import { invalidateImageCache, readCachedImage, saveCachedImage } from './image-cache';
import { cacheSentVideo, readCachedVideo, removeCachedVideo, saveCachedVideo } from './video-cache';

const OWNER = canonicalDid('00112233445566778899AABBCCDDEEFF');
const upTo = (length: number) => Uint8Array.from({ length }, (_, index) => index);

const ref = (size: number, sha256 = '0123456789abcdef'.repeat(4)): FrameMediaRef => ({
  ...{ ck: bytesToB64(upTo(32)), nonce: bytesToB64(upTo(24)), sha256, size },
});

beforeEach(() => void vi.spyOn(console, 'warn').mockReturnValue());

let files = 0;
function fileOf(text: string): string {
  files += 1;
  const uri = `${fileSystem.documentFolder}${files}`;
  fileSystem.write(uri, utf8(text));
  return uri;
}
const textOf = (uri: string) => new TextDecoder().decode(fileSystem.read(uri));

test('keys stay as they are, or every copy would be fetched again', () => {
  const body = '00112233445566778899aabbccddeeff';
  const single = `${body}/c014d124f37a6898306a757dbc01d5d944eaeafd7a3e0b189ba8af0583a4c35d`;
  expect(imageCacheKey(OWNER, ref(1000))).toBe(single);
  expect(fileCacheKey(OWNER, ref(1000))).toBe(single);
  expect(fileCacheKey(OWNER, { mime: 'text/plain', ref: ref(1000) })).toBe(single);
  const refs = [ref(8_388_608), ref(1)];
  const fileChunks = { version: 2 as const, size: 8_388_609, chunkSize: 8_388_608, refs };
  expect(fileCacheKey(OWNER, { mime: 'application/pdf', fileChunks })).toBe(
    `${body}/33177f914456348f4de4b00a3bbdcc8566ed7b27a8572f2c73ea90012c7a4203`,
  );
});

test.each([
  ['a picture of no size', () => imageCacheKey(OWNER, ref(0)), 'ERR_IMAGE_REF'],
  ['a picture too large', () => imageCacheKey(OWNER, ref(26_214_401)), 'ERR_IMAGE_REF'],
  ['a hash that is a path', () => fileCacheKey(OWNER, ref(1, '../../x')), 'ERR_FILE_REF'],
  [
    'chunks that do not fit',
    () =>
      fileCacheKey(OWNER, {
        mime: 'a/b',
        fileChunks: { version: 2, size: 9, chunkSize: 8_388_608, refs: [ref(1)] },
      }),
    'ERR_FILE_REF',
  ],
])('%s has no key', (_name, key, code) => {
  expect(key).toThrow(expect.objectContaining({ code }));
});

test('a picture is kept until it is damaged', async () => {
  const picture = ref(3);
  await expect(saveCachedImage(OWNER, picture, upTo(2))).rejects.toMatchObject({
    code: 'ERR_IMAGE_SIZE',
  });
  const [first, second] = await Promise.all([
    saveCachedImage(OWNER, picture, upTo(3)),
    saveCachedImage(OWNER, picture, upTo(3)),
  ]);
  expect(first).toBe(second);
  expect(readCachedImage(OWNER, picture)).toBe(first);
  expect(readCachedImage(canonicalDid('1'.repeat(32)), picture)).toBeNull();

  fileSystem.write(first, upTo(2));
  expect(readCachedImage(OWNER, picture)).toBeNull();
  expect(fileSystem.info(first)).toBeNull();
  await saveCachedImage(OWNER, picture, upTo(3));
  invalidateImageCache(OWNER, picture);
  expect(fileSystem.info(first)).toBeNull();
});

test('a sent video is copied in, a received one moved', async () => {
  const video = (mime: string): MediaItem => ({ mime, ref: ref(5) });
  const sent = fileOf('video');
  const copy = await cacheSentVideo(OWNER, video('video/quicktime'), sent);
  expect([textOf(copy), textOf(sent), copy.slice(-4)]).toEqual(['video', 'video', '.mov']);

  const received = fileOf('video');
  const moved = saveCachedVideo(OWNER, video('video/x-m4v'), received);
  expect([fileSystem.info(received), moved.slice(-4)]).toEqual([null, '.mp4']);
  expect(readCachedVideo(OWNER, video('video/x-m4v'))).toBe(moved);
  removeCachedVideo(OWNER, video('video/x-m4v'));
  expect(readCachedVideo(OWNER, video('video/x-m4v'))).toBeNull();

  const wrong = cacheSentVideo(OWNER, video('video/webm'), fileOf('short'.slice(1)));
  await expect(wrong).rejects.toMatchObject({ code: 'ERR_VIDEO_CACHE' });
  const short = () => saveCachedVideo(OWNER, video('video/webm'), fileOf('shor'));
  expect(short).toThrow(expect.objectContaining({ code: 'ERR_VIDEO_SIZE' }));
  const folder = copy.slice(0, copy.lastIndexOf('/') + 1);
  expect(fileSystem.list(folder)).toHaveLength(1);
});

test('a video that can not be moved is played from where it lies', () => {
  vi.spyOn(fileSystem, 'move').mockImplementationOnce(() => {
    throw new Error('no');
  });
  const file = fileOf('video');
  expect(saveCachedVideo(OWNER, { mime: 'video/webm', ref: ref(5) }, file)).toBe(file);
});

test('a file is stored once, and shared under its name', async () => {
  const file = ref(4, 'ab'.repeat(32));
  const source = fileOf('file');
  const entry = await storeFile(OWNER, file, source);
  expect(await storeFile(OWNER, file, fileOf('else'), { consume: true })).toBe(entry);
  expect(textOf(readCachedFile(OWNER, file) ?? '')).toBe('file');

  const share = (uri: string) => prepareFileShare(OWNER, file, uri, '../a b.txt', '文件');
  const [first, second] = await Promise.all([share(entry), share(entry)]);
  expect(first.endsWith('/.._a%20b.txt')).toBe(true);
  expect(first).not.toBe(second);
  expect(textOf(first)).toBe('file');
  await expect(share(fileOf('other'))).rejects.toMatchObject({ code: 'ERR_FILE_LOCAL_MISSING' });

  const other = ref(4, 'cd'.repeat(32));
  const short = storeFile(OWNER, other, upTo(3));
  await expect(short).rejects.toMatchObject({ code: 'ERR_FILE_SIZE' });
  expect(readCachedFile(OWNER, other)).toBeNull();
});

test('files of earlier versions are found by the beginning of their names', () => {
  const file = ref(3, 'ef'.repeat(32));
  const folder = `${fileSystem.cacheFolder}mfile-${'ef'.repeat(8)}/`;
  fileSystem.makeFolder(folder);
  fileSystem.write(`${folder}a_b${'c'.repeat(77)}`, upTo(3));
  expect(legacyFile(file, `a/b${'c'.repeat(78)}`)).not.toBeNull();
  expect(legacyFile(file, 'other')).toBeNull();
  expect(legacyFile(file, `${'c'.repeat(79)}😀`)).toBeNull();
});
