import { afterEach, expect, test, vi } from 'vitest';
import { framePrefix } from './frame';
import {
  frameAlbum,
  frameMedia,
  type MediaFrame,
  mediaFrameItems,
  mediaFrameReady,
  parseMedia,
} from './media-frame';
import {
  type ChunkManifest,
  type MediaItem,
  mediaItemKey,
  mediaItemReady,
  mediaItemSize,
  singleMediaRef,
  validFileChunks,
  validVideoChunks,
} from './media-items';
import { mimeFromUri } from './mime';

const MIB = 1024 * 1024;
const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
afterEach(() => warn.mockClear());

const ref = (size: number, digit = 'a') => ({
  ck: `${'k'.repeat(43)}=`,
  nonce: 'n'.repeat(32),
  sha256: digit.repeat(64),
  size,
});
const picture = (digit = 'a'): MediaItem => ({ ref: ref(5, digit), mime: 'image/jpeg' });

function manifest(size: number, chunkSize: number): ChunkManifest {
  const refs = Array.from({ length: Math.ceil(size / chunkSize) }, (_, index) =>
    ref(Math.min(chunkSize, size - index * chunkSize)),
  );
  return { version: 2, size, chunkSize, refs };
}

const file = (fileChunks = manifest(9 * MIB, 8 * MIB)): MediaFrame => ({
  fileChunks,
  mediaType: 'file',
  mime: 'application/pdf',
  name: 'a.pdf',
});

const parse = (frame: unknown) => parseMedia(framePrefix('media:') + JSON.stringify(frame));

test('a file of 100 MiB is the largest, and its chunks are exact', () => {
  const whole = manifest(100 * MIB, 8 * MIB);
  expect(whole.refs).toHaveLength(13);
  expect([validFileChunks(whole), validVideoChunks(whole)]).toEqual([true, true]);
  const smallChunks = manifest(100 * MIB, 4 * MIB);
  expect([validFileChunks(smallChunks), validVideoChunks(smallChunks)]).toEqual([false, true]);
});

const good = manifest(9 * MIB, 8 * MIB);
const [first, last] = good.refs as [MediaItem['ref'], MediaItem['ref']];

test.each<[string, unknown]>([
  ['is empty', { ...good, size: 0, refs: [] }],
  ['is too large', manifest(100 * MIB + 1, 8 * MIB)],
  ['has another version', { ...good, version: 1 }],
  ['lacks a chunk', { ...good, refs: [first] }],
  ['has a chunk too many', { ...good, refs: [first, last, last] }],
  ['has a chunk of another size', { ...good, refs: [first, { ...last, size: MIB + 1 }] }],
  ['has a key without padding', { ...good, refs: [first, { ...last, ck: 'k'.repeat(43) }] }],
  ['has a padded nonce', { ...good, refs: [first, { ...last, nonce: `${'n'.repeat(31)}=` }] }],
  ['has nothing for a chunk', { ...good, refs: [first, null] }],
])('a manifest is refused when it %s', (_, damaged) => {
  expect(validFileChunks(damaged)).toBe(false);
  expect(parse({ ...file(), fileChunks: damaged })).toBeNull();
});

test.each<[string, object]>([
  ['two sources', { ...picture(), fileChunks: good }],
  ['no source', { mime: 'image/png' }],
  ['an empty source', { mime: 'image/png', ref: null }],
  ['video chunks in a picture', { videoChunks: good, mime: 'video/mp4' }],
  ['video chunks without a video', { videoChunks: good, mime: 'text/css', mediaType: 'video' }],
  ['file chunks in a picture', { ...file(), mediaType: 'image' }],
  ['a damaged first item', { mime: 7, items: [picture(), picture()] }],
  ['items that differ from its file', { ...file(), items: [picture(), picture()] }],
])('a frame with %s is none', (_, frame) => {
  expect(parse({ mediaType: 'image', ...frame })).toBeNull();
});

test('what can be spared falls out of a frame, with a warning', () => {
  const frame = { ...picture(), mediaType: 'image' };
  const spare = {
    thumbnail: ref(2 * MIB),
    caption: 7,
    name: {},
    w: 'wide',
    h: 3,
    durationMs: 1e300,
  };
  expect(parse({ ...frame, ...spare, future: 1 })).toEqual({ ...frame, h: 3, future: 1 });
  expect(warn).toHaveBeenCalledOnce();
  // A caption this long can only come from another app, and must be cut.
  expect(parse({ ...frame, caption: '🎉'.repeat(9000) })?.caption).toBe('🎉'.repeat(500));
});

test.each([undefined, 'constructor', 7])('media of the type %j counts as a file', (mediaType) => {
  expect(parse({ ...picture(), mediaType })?.mediaType).toBe('file');
});

test.each([
  { sent: [picture(), picture('b'), { ref: ref(1) }], kept: [picture(), picture('b')], lost: 1 },
  { sent: [picture(), null], kept: undefined, lost: 1 },
  { sent: 'x', kept: undefined, lost: 0 },
])('an album loses damaged pictures: $lost', ({ sent, kept, lost }) => {
  expect(parse({ ...picture(), mediaType: 'image', items: sent })?.items).toEqual(kept);
  expect(warn).toHaveBeenCalledWith(`[media-frame] 相册里有坏帧被丢弃:${lost} 张`);
});

test('an album repeats its first item', () => {
  const items = [picture(), picture('b')];
  const album = parseMedia(frameAlbum('image', items, 'Trip'));
  expect(album).toEqual({ ...picture(), mediaType: 'image', items, caption: 'Trip' });
  expect(frameAlbum('image', [picture()], '')).toBe(
    frameMedia({ ref: ref(5), mediaType: 'image', mime: 'image/jpeg' }),
  );
  expect(() => frameAlbum('image', [])).toThrow('frameAlbum: items 为空');
});

test.each<[string, MediaFrame, boolean]>([
  ['a file', file(), true],
  ['a picture', { ...picture(), mediaType: 'image' }, true],
  ['a picture without its digest', { ...picture(''), mediaType: 'image' }, false],
  ['an item without its digest', { ...picture(), mediaType: 'image', items: [picture('')] }, false],
  ['a file with other items', { ...file(), items: [picture()] }, false],
])('%s may go out: %j', (_, frame, ready) => {
  expect(mediaFrameReady(frame)).toBe(ready);
});

test('items are handled alike, in one piece or many', () => {
  const chunked = file();
  expect(mediaFrameItems(chunked)).toEqual([{ fileChunks: good, mime: 'application/pdf' }]);
  expect([chunked, picture(), picture('')].map(mediaItemReady)).toEqual([true, true, false]);
  expect(mediaItemSize(chunked)).toBe(9 * MIB);
  expect(mediaItemKey(chunked)).toBe(`file:${'a'.repeat(64)}:${'a'.repeat(64)}`);
  expect(mediaItemKey(picture('b'))).toBe('b'.repeat(64));
  expect(() => singleMediaRef(chunked)).toThrow('MEDIA_EXPECTED_SINGLE_OBJECT');
  expect(() => mediaItemSize({ mime: '' })).toThrow('MEDIA_EXPECTED_ONE_SOURCE');
});

test.each([
  ['IMG_1.JPG?x=1', 'image/jpeg'],
  ['archive.tar.gz', 'application/octet-stream'],
  ['a.constructor', 'application/octet-stream'],
  ['mov', 'video/quicktime'],
])('%s is %s', (uri, mime) => {
  expect(mimeFromUri(uri)).toBe(mime);
});
