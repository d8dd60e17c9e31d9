import { beforeAll, expect, test, vi } from 'vitest';
import { fileSystem } from '@/platform/storage/file-system';
import { FILE_MAX_BYTES, VIDEO_MAX_BYTES } from '@/services/chat/codecs/media-limits';
import {
  checkLocalMediaSize,
  checkMediaSize,
  type MediaSizeCheck,
  mediaSizeErrorMessage,
  partitionMediaBySize,
} from './media-size';

const FOLDER = `${fileSystem.cacheFolder}media-size/`;
const UNAVAILABLE: MediaSizeCheck = { ok: false, reason: 'unavailable' };
const sized = (size: number) => `${FOLDER}${size}`;

beforeAll(() => {
  fileSystem.makeFolder(FOLDER);
  for (const size of [1, 5, 2]) fileSystem.write(sized(size), new Uint8Array(size));
  return () => fileSystem.remove(FOLDER);
});

test.each<[number | undefined, MediaSizeCheck]>([
  [FILE_MAX_BYTES, { ok: true, size: FILE_MAX_BYTES }],
  [FILE_MAX_BYTES + 1, { ok: false, reason: 'too-large', maxBytes: FILE_MAX_BYTES }],
  [0, { ok: true, size: 0 }],
  [undefined, UNAVAILABLE],
  [-1, UNAVAILABLE],
  [Number.POSITIVE_INFINITY, UNAVAILABLE],
  [Number.NaN, UNAVAILABLE],
])('%s bytes', (size, verdict) => {
  expect(checkMediaSize(size)).toEqual(verdict);
});

test.each([
  ['a folder', FOLDER, '[media-size] 文件不存在或是目录:'],
  ['a missing file', sized(3), '[media-size] 文件不存在或是目录:'],
  ['no file at all', 'https://example.org/a.jpg', '[media-size] 读取文件大小失败:'],
])('%s has no size', async (_name, uri, warning) => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  expect(await checkLocalMediaSize(uri)).toEqual(UNAVAILABLE);
  expect(warn).toHaveBeenCalledWith(warning, expect.objectContaining({ uri }));
});

test('tells apart what can be sent', async () => {
  const items = [1, 5, 2].map(sized);
  const parts = await partitionMediaBySize(
    items,
    (uri) => uri,
    undefined,
    () => 4,
  );
  expect(parts).toEqual({
    accepted: [sized(1), sized(2)],
    rejected: [{ item: sized(5), reason: 'too-large', maxBytes: 4 }],
  });
});

test('explains itself', () => {
  expect(mediaSizeErrorMessage('too-large', VIDEO_MAX_BYTES)).toContain('100');
  expect(mediaSizeErrorMessage('unavailable')).toBe('发送失败');
});
