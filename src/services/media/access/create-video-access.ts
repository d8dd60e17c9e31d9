import type { VideoCommands } from '@/core/message-commands';
import { isPicked } from '@/platform/storage/picked-files';
import { type CurrentIdentity, captureIdentity } from '@/services/file-preview/identity-capture';
import { readableLocalVideo } from '@/services/media/local-video';
import { readCachedVideo } from '@/services/media/video-cache';
import { videoCover } from '@/services/media/video-covers';
import { invalidateVideoCache, resolveVideoUri } from '@/services/media/video-transfer';
import { bytesToB64 } from '@/services/store/bytes';
import { pruneAlbumCovers, resolveAlbumVideoCover } from './album-covers';

/** Finds or downloads the files of videos, and makes their covers. */
export function createVideoAccess(
  identity: CurrentIdentity,
  transfer = { invalidateVideoCache, resolveVideoUri },
): VideoCommands {
  const ownerOf = () => captureIdentity(identity, 'VIDEO').owner;

  return {
    readableVideoUri: async (uri) => readableLocalVideo(uri),
    cachedVideoUri: async (video) => readCachedVideo(ownerOf(), video),
    invalidateVideoCache: async (video) => transfer.invalidateVideoCache(ownerOf(), video),

    async resolveVideoUri(video, onProgress) {
      const owner = ownerOf();
      // If the user has switched to another identity and back, the video is still wanted.
      const isCurrent = () => identity.currentIdentity() === owner;
      const uri = await transfer.resolveVideoUri(owner, video, (progress) => {
        if (isCurrent()) onProgress?.(progress);
      });
      if (!isCurrent()) throw new Error('ERR_VIDEO_ACCOUNT_CHANGED');
      return uri;
    },

    async resolveVideoCover(uri, options) {
      const readable = readableLocalVideo(uri);
      if (!readable) throw new Error('ERR_VIDEO_LOCAL_MISSING');
      return asAddress(await videoCover(readable, options));
    },

    resolveAlbumVideoCover: async (uri, modificationTime, options) =>
      // A video chosen in a browser is gone when the page closes, so storing its cover would be
      // useless.
      isPicked(uri)
        ? asAddress(await videoCover(uri, options))
        : resolveAlbumVideoCover(uri, modificationTime, options),
    pruneAlbumCovers: async () => pruneAlbumCovers(),
  };
}

const asAddress = (jpeg: Uint8Array): string => `data:image/jpeg;base64,${bytesToB64(jpeg)}`;
