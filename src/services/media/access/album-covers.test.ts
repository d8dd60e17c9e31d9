import { beforeEach, expect, test, vi } from 'vitest';
import { fileSystem } from '@/platform/storage/file-system';
import { createVideoCovers } from '@/services/media/video-covers';
import { albumCoverName, createAlbumCovers } from './album-covers';

const FOLDER = `${fileSystem.cacheFolder}album-video-covers-v1/`;

beforeEach(() => {
  fileSystem.remove(FOLDER);
  vi.spyOn(console, 'info').mockReturnValue();
});

function setUp() {
  let made = 0;
  const extractCover = vi.fn(async () => {
    const file = `${fileSystem.cacheFolder}made-${made++}.jpg`;
    fileSystem.write(file, new Uint8Array(5));
    return file;
  });
  const covers = createVideoCovers({ extractCover, takeFile: fileSystem.read });
  const video = `${fileSystem.cacheFolder}film.mp4`;
  fileSystem.write(video, new Uint8Array(9));
  return { video, extractCover, ...createAlbumCovers(covers) };
}

test('covers have the names under which earlier versions look for them', () => {
  expect(albumCoverName('file:///a.mp4', 1700000000000, 1234)).toBe(
    '5366df0aa5d98bcf0231dccacf7ac66b52705db869e1471f0e16a5dadfc05deb.jpg',
  );
  expect(albumCoverName('file:///a.mp4')).toBe(
    '96144794572875c2799377cb1caf822d9118f2cf54a8ffdb222f52ad09a1c8cd.jpg',
  );
});

test('a cover is made once, and anew when the video has changed or the cover is empty', async () => {
  const { video, extractCover, resolveAlbumVideoCover } = setUp();
  const [cover, same] = await Promise.all([1, 1].map((at) => resolveAlbumVideoCover(video, at)));
  expect(same).toBe(cover);
  expect(await resolveAlbumVideoCover(video, 1)).toBe(cover);
  expect(extractCover).toHaveBeenCalledTimes(1);

  expect(await resolveAlbumVideoCover(video, 2)).not.toBe(cover);
  fileSystem.write(cover ?? '', new Uint8Array());
  await resolveAlbumVideoCover(video, 1);
  expect(fileSystem.info(cover ?? '')?.size).toBe(5);
  expect(extractCover).toHaveBeenCalledTimes(3);
  expect(fileSystem.list(fileSystem.cacheFolder).filter((name) => /^made/.test(name))).toEqual([]);

  const missing = resolveAlbumVideoCover(`${video}.gone`, 1);
  await expect(missing).rejects.toThrow('ERR_VIDEO_LOCAL_MISSING');
});

test.each([
  { count: 500, size: 10, left: 500 },
  { count: 501, size: 10, left: 400 },
  { count: 49, size: 650_000, left: 49 },
  { count: 60, size: 560_000, left: 44 },
])('of $count covers with $size bytes each, $left stay', ({ count, size, left }) => {
  const { pruneAlbumCovers } = setUp();
  fileSystem.makeFolder(FOLDER);
  for (let file = 0; file < count; file += 1) {
    fileSystem.write(`${FOLDER}${file}.jpg`, new Uint8Array(size));
  }
  pruneAlbumCovers();
  expect(fileSystem.list(FOLDER)).toHaveLength(left);
});
