import { expect, test } from 'vitest';
import { type AlbumListEntry, orderMediaAlbums } from './album-order';

const album = (id: string, latestTime = 0, type: AlbumListEntry['type'] = 'album') => ({
  ...{ id, kind: 'album' as const, title: id, count: 1, latestTime, type },
});

test.each([
  {
    gallery: 'the gallery tells its order: it leads, and what it hides stays hidden',
    platform: 'android' as const,
    order: { ordered: ['a', 'b'], excluded: ['c'] },
    expected: 'a b e d f',
  },
  {
    gallery: 'an Android gallery tells nothing: the last change comes first',
    platform: 'android' as const,
    order: null,
    expected: 'c b e d f a',
  },
  {
    gallery: 'an iPhone has albums of its own: they lead, each group in its order',
    platform: 'ios' as const,
    order: { ordered: ['b', 'f'], excluded: [] },
    expected: 'f e b a c d',
  },
])('$gallery', ({ platform, order, expected }) => {
  const albums = [
    ...[album('a', 1), album('b', 8), album('c', 9), album('d', 3)],
    ...[album('e', 4, 'smartAlbum'), album('f', 3, 'smartAlbum')],
  ];
  const ordered = orderMediaAlbums(albums, platform, order);
  expect(ordered.map(({ id }) => id).join(' ')).toBe(expected);
});
