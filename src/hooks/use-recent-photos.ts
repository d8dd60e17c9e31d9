import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { logFailure } from '@/lib/errors';
import { mediaAlbumPlatform } from '@/platform/media/media-album-order';
import { type MediaAsset, mediaFileUri, queryMedia } from '@/platform/media/media-library';
import { useMediaLibraryAccess } from './use-media-library-access';

const PAGE = 60;

/** Android doesn't know when most downloaded pictures were taken, and would list them last. */
const SORT_BY = mediaAlbumPlatform === 'ios' ? 'creationTime' : 'modificationTime';

interface Library {
  /**
   * The `revision` of the access to the phone's pictures with which these photos were read. If it
   * has changed since, the photos are out of date.
   */
  revision: number;
  photos: MediaAsset[];
  cursor?: string;
  hasMore: boolean;
}

/** The photos of the phone's library that the app may see, newest first. */
export function useRecentPhotos(onDenied: () => void) {
  const { status, revision, isCurrent } = useMediaLibraryAccess('avatar', { onDenied });
  const isReadable = status === 'all' || status === 'limited';
  const [library, setLibrary] = useState<Library>({ revision: -1, photos: [], hasMore: false });
  const loading = useRef<number>(undefined);
  const isFresh = isReadable && library.revision === revision;

  async function load(before?: Library): Promise<void> {
    if (loading.current === revision) return;
    loading.current = revision;
    const after = before?.cursor;
    const page = await queryMedia({
      ...{ kinds: ['photo'], sortBy: SORT_BY, first: PAGE, after },
    }).catch(logFailure('[AvatarSourceSheet] 读取相册失败:'));
    if (loading.current === revision) loading.current = undefined;
    if (!page || !isCurrent(revision)) return;
    const photos = [...(before?.photos ?? []), ...page.assets];
    setLibrary({
      ...{ revision, photos, hasMore: page.hasNextPage },
      cursor: page.endCursor ?? undefined,
    });
  }

  const loadFirst = useEffectEvent(() => load());
  useEffect(() => {
    // When the pictures or the access to them may have changed, the list is read again from the
    // beginning.
    if (isReadable && revision) void loadFirst();
  }, [isReadable, revision]);

  return {
    photos: isFresh ? library.photos : [],

    loadMore(): void {
      if (isFresh && library.hasMore) void load(library);
    },

    /** The address of a photo's file. `null` if the photo can't be read. */
    async fileOf({ id }: MediaAsset): Promise<string | null> {
      if (!isFresh || !isCurrent(revision)) return null;
      const file = await mediaFileUri(id).catch(logFailure('[AvatarSourceSheet] 读取照片失败:'));
      return file ?? null;
    },
  };
}
