import type { Did } from '@/lib/did';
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
import { mediaTransfer } from './transfer/media-transfer';
import { readCachedVideo, removeCachedVideo, saveCachedVideo, videoExtension } from './video-cache';

/** From 0 to 1, never less than before. */
type OnProgress = (progress: number) => void;

interface Running {
  file: Promise<string>;
  progress: number;
  listeners: Set<OnProgress>;
}

/** Whoever asks for a video that is under way already waits for the same download. */
export function createVideoTransfer(transfer: typeof mediaTransfer) {
  const running = new Map<string, Running>();

  async function follow(download: Running, onProgress?: OnProgress): Promise<string> {
    if (!onProgress) return download.file;
    download.listeners.add(onProgress);
    onProgress(download.progress);
    try {
      return await download.file;
    } finally {
      download.listeners.delete(onProgress);
    }
  }

  function start(owner: Did, item: MediaItem, key: string): Running {
    const file = transfer.downloadMediaChunks(owner, {
      kind: 'video',
      refs: mediaItemRefs(item),
      size: mediaItemSize(item),
      onProgress(progress) {
        download.progress = Math.max(download.progress, progress);
        for (const listener of download.listeners) listener(download.progress);
      },
      publish(merged) {
        // Players go by the extension, and may have to play it from here.
        const named = merged.replace(/part$/, videoExtension(item.mime));
        fileSystem.move(merged, named);
        return saveCachedVideo(owner, item, named);
      },
    });
    const download: Running = {
      file: file.finally(() => running.delete(key)),
      progress: 0,
      listeners: new Set(),
    };
    running.set(key, download);
    return download;
  }

  return {
    uploadVideoChunks(
      uri: string,
      onProgress?: OnProgress,
      signal?: AbortSignal,
    ): Promise<ChunkManifest> {
      const options = { kind: 'video', maxBytes: VIDEO_MAX_BYTES, onProgress, signal } as const;
      return transfer.uploadMediaChunks(uri, options);
    },

    /** The address of the decrypted video, fetched only when this device doesn't have it. */
    async resolveVideoUri(owner: Did, item: MediaItem, onProgress?: OnProgress): Promise<string> {
      requireReference(item);
      const cached = readCachedVideo(owner, item);
      if (cached) {
        onProgress?.(1);
        return cached;
      }
      const key = videoCacheKey(owner, item);
      return follow(running.get(key) ?? start(owner, item, key), onProgress);
    },

    invalidateVideoCache: removeCachedVideo,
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

export const { uploadVideoChunks, resolveVideoUri, invalidateVideoCache } =
  createVideoTransfer(mediaTransfer);
