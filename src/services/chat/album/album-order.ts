import type { NativeAlbumOrder } from '@/platform/media/media-album-order';
import type { MediaAlbum } from '@/platform/media/media-library';

export interface AlbumCover {
  uri: string;
  isVideo: boolean;
  /** When the picture or video was last changed. */
  time: number;
}

export interface AlbumListEntry {
  /** The album's id on the phone. Missing for lists that only the app has, such as all videos. */
  id?: string;
  kind: 'recent' | 'photos' | 'videos' | 'album';
  type?: MediaAlbum['type'];
  title: string;
  count: number;
  /** The album's newest item. */
  cover?: AlbumCover;
  latestTime?: number;
}

/**
 * Sorts the albums as in the phone's gallery app, and leaves out those that it hides. If `order` is
 * null, Android's albums with the latest changes come first. On iPhones the system's albums always
 * come first.
 */
export function orderMediaAlbums(
  albums: readonly AlbumListEntry[],
  platform: 'android' | 'ios',
  order: NativeAlbumOrder | null,
): AlbumListEntry[] {
  const { ordered, excluded } = order ?? { ordered: [], excluded: [] };
  const isIos = platform === 'ios';
  const rankOf = ({ id }: AlbumListEntry) => {
    const rank = ordered.indexOf(id ?? '');
    return rank < 0 ? Number.MAX_SAFE_INTEGER : rank;
  };
  const isOrdinary = ({ type }: AlbumListEntry) => Number(isIos && type !== 'smartAlbum');
  const age = ({ latestTime = 0 }: AlbumListEntry) => (isIos ? 0 : -latestTime);
  return albums
    .filter(({ id }) => !excluded.includes(id ?? ''))
    .sort((a, b) => isOrdinary(a) - isOrdinary(b) || rankOf(a) - rankOf(b) || age(a) - age(b));
}
