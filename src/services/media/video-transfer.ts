import { bodyOf, type Did, type DidHex } from '@/lib/did';
import { createJoinedLoads } from '@/lib/joined-loads';
import { fileSystem } from '@/platform/storage/file-system';
import {
  type ChunkManifest,
  type MediaItem,
  mediaItemRefs,
  mediaItemSize,
  validVideoChunks,
} from '@/services/chat/codecs/media-items';
import { VIDEO_MAX_BYTES } from '@/services/chat/codecs/media-limits';
import { ServiceError } from '@/services/http/service-error';
import { videoCacheKey } from './cache-keys';
import { whileCopied } from './copies-under-way';
import { mediaTransfer } from './transfer/media-transfer';
import { transferCancelled } from './transfer/transfer-cancellation';
import { readCachedVideo, removeCachedVideo, saveCachedVideo, videoExtension } from './video-cache';

type OnProgress = (progress: number) => void;

/** Uploads and downloads videos. Several requests for the same video share one download. */
export function createVideoTransfer(transfer: typeof mediaTransfer) {
  // Users can't cancel a download. It only stops when its identity is removed from this device.
  const downloads = createJoinedLoads<string>(transferCancelled);

  const owners = new Map<DidHex, AbortController>();

  function untilRemoved(owner: Did): AbortSignal {
    const end = owners.get(bodyOf(owner)) ?? new AbortController();
    owners.set(bodyOf(owner), end);
    return end.signal;
  }

  const download = (owner: Did, item: MediaItem, onProgress: OnProgress): Promise<string> =>
    transfer.downloadMediaChunks(owner, {
      kind: 'video',
      signal: untilRemoved(owner),
      refs: mediaItemRefs(item),
      size: mediaItemSize(item),
      onProgress,
      publish(merged) {
        // If the download can't be moved to the cache, it is played where it is. So it gets its
        // extension before the move, because players choose the format by it.
        const named = merged.replace(/part$/, videoExtension(item.mime));
        fileSystem.move(merged, named);
        return saveCachedVideo(owner, item, named);
      },
    });

  return {
    /** Deleting the message aborts the upload through the signal. */
    uploadVideoChunks(
      uri: string,
      onProgress?: OnProgress,
      signal?: AbortSignal,
    ): Promise<ChunkManifest> {
      const options = { kind: 'video', maxBytes: VIDEO_MAX_BYTES, onProgress, signal } as const;
      return transfer.uploadMediaChunks(uri, options);
    },

    /**
     * Returns the address of the decrypted video, and downloads it only if this device doesn't have
     * it.
     */
    async resolveVideoUri(owner: Did, item: MediaItem, onProgress?: OnProgress): Promise<string> {
      requireReference(item);
      const cached = readCachedVideo(owner, item);
      if (cached) {
        onProgress?.(1);
        return cached;
      }
      return downloads.load(videoCacheKey(owner, item), { onProgress }, (load) =>
        whileCopied(owner, item, download(owner, item, load.onProgress)),
      );
    },

    invalidateVideoCache: removeCachedVideo,

    /**
     * To be called when an identity is removed from this device. Otherwise its waiting downloads
     * would still run.
     */
    cancelVideoDownloads(owner: Did): void {
      owners.get(bodyOf(owner))?.abort();
      owners.delete(bodyOf(owner));
    },
  };
}

function requireReference(item: MediaItem): void {
  if (item.videoChunks && !validVideoChunks(item.videoChunks)) {
    throw new ServiceError('ERR_VIDEO_MANIFEST', 'video 分片清单无效');
  }
  const size = mediaItemSize(item);
  const isFit = Number.isSafeInteger(size) && size > 0 && size <= VIDEO_MAX_BYTES;
  if (!isFit || mediaItemRefs(item).some(({ sha256 }) => !sha256)) {
    throw new ServiceError('ERR_VIDEO_SIZE', 'video 引用无效');
  }
}

export const { uploadVideoChunks, resolveVideoUri, invalidateVideoCache, cancelVideoDownloads } =
  createVideoTransfer(mediaTransfer);
