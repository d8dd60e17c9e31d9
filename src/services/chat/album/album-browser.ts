import { logFailure } from '@/lib/errors';
import { createSnapshot } from '@/lib/snapshot';
import type { NativeAlbumOrder } from '@/platform/media/media-album-order';
import type * as Library from '@/platform/media/media-library';
import { mapConcurrent } from '@/services/media/sending/map-concurrent';
import { type AlbumCover, type AlbumListEntry, orderMediaAlbums } from './album-order';

const PAGE = 60;
const QUERIES_AT_ONCE = 6;

const RECENT: AlbumListEntry = { kind: 'recent', title: '最近', count: 0 };

const KINDS: Partial<Record<AlbumListEntry['kind'], Library.MediaKind[]>> = {
  photos: ['photo'],
  videos: ['video'],
};

interface AlbumBrowserState {
  album: AlbumListEntry;
  /** The loaded items of the open album. */
  assets: readonly Library.MediaAsset[];
  hasMore: boolean;
  isLoading: boolean;
  albums: readonly AlbumListEntry[];
}

interface AlbumBrowserPorts {
  library: Pick<typeof Library, 'queryMedia' | 'listMediaAlbums'>;
  getNativeAlbumOrder(): Promise<NativeAlbumOrder | null>;
  platform: 'android' | 'ios';
  onFailure(): void;
}

/**
 * Lists the albums, pictures and videos in the phone's library, as long as the app may read them.
 */
export function createAlbumBrowser(ports: AlbumBrowserPorts) {
  const { library, platform } = ports;
  const isIos = platform === 'ios';
  const sortBy: Library.MediaQuery['sortBy'] = isIos ? 'creationTime' : 'modificationTime';
  const state = createSnapshot<AlbumBrowserState>({
    ...{ album: RECENT, assets: [], hasMore: false, isLoading: false, albums: [RECENT] },
  });
  let isReadable = () => false;
  let lastLoad: object | undefined;
  /** The position at which the next page begins. */
  let cursor: string | null = null;

  const queryOf = ({ id, kind }: Pick<AlbumListEntry, 'id' | 'kind'>) => ({
    kinds: KINDS[kind] ?? (['photo', 'video'] satisfies Library.MediaKind[]),
    albumId: id,
    sortBy,
  });

  const show = (change: Partial<AlbumBrowserState>) => state.set({ ...state.get(), ...change });

  async function load(isFirst: boolean): Promise<void> {
    const isAllowed = isReadable;
    if (!isAllowed()) return;
    const thisLoad = {};
    lastLoad = thisLoad;
    const isValid = () => isAllowed() && lastLoad === thisLoad;
    show({ isLoading: true });
    const { album } = state.get();
    const page = await library
      .queryMedia({
        ...queryOf(album),
        first: PAGE,
        after: isFirst ? undefined : (cursor ?? undefined),
      })
      .catch(logFailure('[album] 读相册失败:'));
    if (!isValid()) return;
    show({ isLoading: false });
    if (!page) return ports.onFailure();
    const { assets, hasNextPage: hasMore } = page;
    cursor = page.endCursor;
    show({ assets: isFirst ? assets : [...state.get().assets, ...assets], hasMore });
    if (album.kind === 'recent') showRecent(page, isFirst);
  }

  function showRecent({ totalCount: count, assets }: Library.MediaPage, isFirst: boolean): void {
    const [recent = RECENT, ...others] = state.get().albums;
    const cover = isFirst ? coverOf(assets[0]) : recent.cover;
    show({ albums: [{ ...RECENT, count, cover }, ...others] });
  }

  /**
   * Adds cover and number of items to an album. Returns null if it has neither pictures nor videos.
   */
  async function entryOf(entry: Omit<AlbumListEntry, 'count'>): Promise<AlbumListEntry | null> {
    const { assets, totalCount: count } = await library.queryMedia({ ...queryOf(entry), first: 1 });
    const [newest] = assets;
    return count > 0
      ? { ...entry, count, cover: coverOf(newest), latestTime: newest?.[sortBy] ?? 0 }
      : null;
  }

  async function listAlbums(isAllowed: () => boolean): Promise<void> {
    const [found, order] = await Promise.all([
      library.listMediaAlbums({ smartAlbums: isIos }),
      ports.getNativeAlbumOrder(),
    ]);
    const entries = await mapConcurrent(found, QUERIES_AT_ONCE, async (album) => {
      if (!isAllowed()) return null;
      const { id } = album;
      const entry = entryOf({ ...album, kind: 'album' });
      return (await entry.catch(logFailure('[album] 读相册目录项失败', { id }))) ?? null;
    });
    const kinds = isIos
      ? []
      : [
          await entryOf({ kind: 'photos', title: '图片' }),
          await entryOf({ kind: 'videos', title: '视频' }),
        ];
    if (!isAllowed()) return;
    const [recent = RECENT] = state.get().albums;
    const ordered = orderMediaAlbums(entries.filter(isThere), platform, order);
    show({ albums: [recent, ...kinds.filter(isThere), ...ordered] });
  }

  function goTo(album: AlbumListEntry): void {
    show({ album, assets: [], hasMore: false, isLoading: false });
    void load(true);
  }

  return {
    state: { get: state.get, subscribe: state.subscribe },

    /**
     * Loads the library from the top. When `isAllowed` returns false, nothing more is loaded until
     * the next call, and what is still loading is dropped.
     */
    open(isAllowed: () => boolean): void {
      isReadable = isAllowed;
      goTo(RECENT);
      listAlbums(isAllowed).catch(logFailure('[album] 读相册目录失败:'));
    },

    /** Shows the items of an album. Returns false if the app may no longer read the library. */
    choose(album: AlbumListEntry): boolean {
      if (!isReadable()) return false;
      goTo(album);
      return true;
    },

    loadMore(): void {
      const { hasMore, isLoading } = state.get();
      if (hasMore && !isLoading) void load(false);
    },
  };
}

const coverOf = (asset: Library.MediaAsset | undefined): AlbumCover | undefined =>
  asset && {
    uri: asset.uri,
    isVideo: asset.mediaType === 'video',
    time: asset.modificationTime,
  };

const isThere = (entry: AlbumListEntry | null): entry is AlbumListEntry => entry !== null;
