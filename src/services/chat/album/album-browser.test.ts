import { expect, test, vi } from 'vitest';
import type { MediaAsset, MediaQuery } from '@/platform/media/media-library';
import { createAlbumBrowser } from './album-browser';

const asset = (id: string, mediaType: MediaAsset['mediaType'] = 'photo'): MediaAsset => ({
  ...{ id, uri: `content://${id}`, mediaType, width: 4, height: 3, duration: 0 },
  ...{ creationTime: 0, modificationTime: id.length },
});

const ALBUMS: Record<string, MediaAsset[]> = {
  recent: [asset('a'), asset('bb', 'video')],
  camera: [asset('a')],
  films: [asset('bb', 'video')],
  empty: [],
};

function setUp() {
  const queryMedia = vi.fn(async ({ kinds, albumId = 'recent', first, after }: MediaQuery) => {
    const found = (ALBUMS[albumId] ?? []).filter(({ mediaType }) => kinds.includes(mediaType));
    const start = after ? Number(after) : 0;
    const end = start + Math.min(first, 1);
    const page = { assets: found.slice(start, end), totalCount: found.length };
    return { ...page, endCursor: `${end}`, hasNextPage: end < found.length };
  });
  const onFailure = vi.fn();
  const browser = createAlbumBrowser({
    library: {
      queryMedia,
      listMediaAlbums: async () =>
        ['camera', 'films', 'empty'].map((id) => ({ id, title: id, type: 'album' as const })),
    },
    getNativeAlbumOrder: async () => null,
    ...{ platform: 'android', onFailure },
  });
  const seen = () => browser.state.get().assets.map(({ id }) => id);
  return { browser, queryMedia, onFailure, seen };
}

test('albums are listed with what they hold, and read page by page', async () => {
  const { browser, seen } = setUp();
  browser.open(() => true);
  await vi.waitFor(() =>
    expect(browser.state.get().albums.map(({ title, count }) => `${title} ${count}`)).toEqual([
      ...['最近 2', '图片 1', '视频 1', 'films 1', 'camera 1'],
    ]),
  );
  expect(seen()).toEqual(['a']);
  browser.loadMore();
  browser.loadMore();
  await vi.waitFor(() => expect(seen()).toEqual(['a', 'bb']));
  browser.loadMore();

  const films = browser.state.get().albums.find(({ id }) => id === 'films');
  expect(films && browser.choose(films)).toBe(true);
  expect(seen()).toEqual([]);
  await vi.waitFor(() => expect(seen()).toEqual(['bb']));
});

test('nothing arrives that may no longer be read, and a failure is told', async () => {
  const { browser, queryMedia, onFailure, seen } = setUp();
  let isAllowed = true;
  browser.open(() => isAllowed);
  isAllowed = false;
  await new Promise((resolve) => setTimeout(resolve));
  vi.spyOn(console, 'warn').mockReturnValue();
  queryMedia.mockRejectedValueOnce(new Error('busy'));
  browser.open(() => true);
  await vi.waitFor(() => expect(onFailure).toHaveBeenCalledTimes(1));
  expect(seen()).toEqual([]);
});
