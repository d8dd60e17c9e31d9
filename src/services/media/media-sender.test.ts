import { expect, test, vi } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { CodedError } from '@/lib/errors';
import { fileSystem } from '@/platform/storage/file-system';
import { parseMedia } from '@/services/chat/codecs/media-frame';
import type { ChunkManifest, FrameMediaRef } from '@/services/chat/codecs/media-items';
import { MEDIA_CHUNK_BYTES } from '@/services/chat/codecs/media-limits';
import { createMediaSender } from './media-sender';

const OWNER = canonicalDid('00000000000000000000000000000001');

const refOf = (size: number): FrameMediaRef => ({
  ...{ ck: `${'A'.repeat(43)}=`, nonce: 'B'.repeat(32), sha256: 'c'.repeat(64), size },
});

const manifestOf = (size: number): ChunkManifest => {
  const sizes = size > MEDIA_CHUNK_BYTES ? [MEDIA_CHUNK_BYTES, size - MEDIA_CHUNK_BYTES] : [size];
  return { version: 2, size, chunkSize: MEDIA_CHUNK_BYTES, refs: sizes.map(refOf) };
};

function fileOf(size: number): string {
  const uri = `${fileSystem.cacheFolder}${crypto.randomUUID()}`;
  fileSystem.write(uri, new Uint8Array(size));
  return uri;
}

/** A sender whose uploads succeed at once. A thumbnail has one byte, a cover two. */
function setUp() {
  for (const level of ['info', 'warn'] as const) vi.spyOn(console, level).mockReturnValue();
  const ports = {
    uploadSealed: vi.fn(async (bytes: Uint8Array, options = {}) => {
      options.onProgress?.(1);
      return refOf(bytes.length);
    }),
    uploadMediaChunks: vi.fn(async (uri: string) => manifestOf(fileSystem.info(uri)?.size ?? 0)),
    uploadVideoChunks: vi.fn(async () => manifestOf(3)),
    videoCover: vi.fn(async () => new Uint8Array(2)),
    imagePreviewBytes: vi.fn(async () => new Uint8Array(1)),
    saveCachedImage: vi.fn(async () => 'file:///copy'),
  };
  return { ports, ...createMediaSender(ports) };
}

test('a picture goes as it was picked, with a small copy of it', async () => {
  const { ports, prepareImageFrame } = setUp();
  const picture = { uri: fileOf(5), mime: 'image/heic', w: 40, h: 0 };
  const onProgress = vi.fn();
  const frame = parseMedia(await prepareImageFrame(picture, { owner: OWNER, onProgress }));
  expect(frame).toEqual({
    ...{ ref: refOf(5), thumbnail: refOf(1), mediaType: 'image', mime: 'image/heic', w: 40 },
  });
  expect(onProgress.mock.calls).toEqual([[0.99], [1]]);
  expect(ports.imagePreviewBytes).toHaveBeenCalledExactlyOnceWith('file:///copy', 40, 0);

  ports.imagePreviewBytes.mockRejectedValue(new CodedError('ERR_IMAGE_PREVIEW_TOO_LARGE'));
  const without = parseMedia(await prepareImageFrame({ uri: picture.uri }, { owner: OWNER }));
  expect(without).toEqual({ ref: refOf(5), mediaType: 'image', mime: 'image/jpeg' });
});

test('a video has a cover, or nothing of it goes out, unless the browser falsifies covers', async () => {
  const { ports, prepareVideoFrame } = setUp();
  const video = { uri: fileOf(3), durationMs: 0, w: 4, h: 3 };
  expect(parseMedia(await prepareVideoFrame(video))).toEqual({
    ...{ videoChunks: manifestOf(3), thumbnail: refOf(2), mediaType: 'video', mime: 'video/mp4' },
    ...{ durationMs: 0, w: 4, h: 3 },
  });
  ports.videoCover.mockRejectedValue(new CodedError('VIDEO_COVER_LOAD_FAILED'));
  await expect(prepareVideoFrame(video)).rejects.toMatchObject({ code: 'VIDEO_COVER_LOAD_FAILED' });
  expect(ports.uploadVideoChunks).toHaveBeenCalledOnce();
  ports.videoCover.mockRejectedValue(new CodedError('ERR_CANVAS_UNREADABLE'));
  expect(parseMedia(await prepareVideoFrame(video))?.thumbnail).toBeUndefined();
});

test('files of one piece are known to earlier versions of the app', async () => {
  const { prepareFileFrame, prepareVoiceFrame } = setUp();
  const details = { mediaType: 'file', mime: 'application/octet-stream', name: '文件' };
  const single = parseMedia(await prepareFileFrame({ uri: fileOf(MEDIA_CHUNK_BYTES) }));
  expect(single).toEqual({ ref: refOf(MEDIA_CHUNK_BYTES), ...details });
  const size = MEDIA_CHUNK_BYTES + 1;
  const chunked = parseMedia(await prepareFileFrame({ uri: fileOf(size), caption: '' }));
  expect(chunked).toEqual({ fileChunks: manifestOf(size), ...details, caption: '' });

  const note = parseMedia(await prepareVoiceFrame({ uri: fileOf(1), durationMs: 0 }));
  expect(note).toEqual({ ref: refOf(1), mediaType: 'voice', mime: 'audio/m4a' });
});

test.each([
  ['too large', () => fileOf(25 * 1024 * 1024 + 1), 'MEDIA_TOO_LARGE'],
  ['gone', () => `${fileSystem.cacheFolder}gone`, 'MEDIA_SIZE_UNAVAILABLE'],
])('a picture that is %s is never uploaded', async (_name, newFile, code) => {
  const { ports, prepareImageFrame } = setUp();
  await expect(prepareImageFrame({ uri: newFile() })).rejects.toMatchObject({ code });
  expect(ports.uploadSealed).not.toHaveBeenCalled();
});
