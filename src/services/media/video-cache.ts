import type { Did } from '@/lib/did';
import { messageOf } from '@/lib/errors';
import { fileSystem } from '@/platform/storage/file-system';
import { type MediaItem, mediaItemSize } from '@/services/chat/codecs/media-items';
import { ServiceError } from '@/services/http/service-error';
import { videoCacheKey } from './cache-keys';
import { cachedCopy } from './media-folders';
import { isComplete, isReadable, placeFile } from './place-file';
import { transferIo } from './transfer/transfer-io';

// This module stores decrypted videos, received and sent.

/** The file extension, by which players choose the format. */
export const videoExtension = (mime: string): string =>
  ({ 'video/quicktime': 'mov', 'video/webm': 'webm' })[mime] ?? 'mp4';

const entryOf = (owner: Did, item: MediaItem): string =>
  cachedCopy('received-video-v1', `${videoCacheKey(owner, item)}.${videoExtension(item.mime)}`);

/** Finds a video in the cache. If it is damaged, it is removed. */
export function readCachedVideo(owner: Did, item: MediaItem): string | null {
  try {
    const entry = entryOf(owner, item);
    const info = fileSystem.info(entry);
    if (!info) return null;
    const expected = mediaItemSize(item);
    if (Number.isSafeInteger(expected) && expected > 0 && isComplete(entry, expected)) return entry;
    console.warn('[video-cache] size_mismatch', { expected, actual: info.size });
    fileSystem.remove(entry);
  } catch (error) {
    warn('read', error);
  }
  return null;
}

/** Copies a sent video to the cache, so that the sender can play it without a download. */
export async function cacheSentVideo(
  owner: Did,
  item: MediaItem,
  sourceUri: string,
): Promise<string> {
  const cached = readCachedVideo(owner, item);
  if (cached) return cached;
  try {
    return await placeFile({
      target: entryOf(owner, item),
      size: mediaItemSize(item),
      fill: (staging) => fileSystem.copy(sourceUri, staging),
      unfinished: () => failure('video 发送缓存副本不完整或不可读'),
      unreadable: () => failure('video 发送缓存发布后不可读'),
      onCleanupFailure: (error) => warn('sent_cleanup', error),
    });
  } catch (error) {
    warn('sent_copy', error);
    throw error;
  }
}

/**
 * Moves a finished download to the cache. If that fails, returns the file where it is, so that it
 * can still be played.
 */
export function saveCachedVideo(owner: Did, item: MediaItem, file: string): string {
  const size = mediaItemSize(item);
  const message = 'video cached file size does not match manifest';
  transferIo.assertTransferFile(file, size, 'save_cache', message);
  const entry = entryOf(owner, item);
  try {
    fileSystem.makeFolder(entry.slice(0, entry.lastIndexOf('/') + 1));
    fileSystem.move(file, entry);
    if (isReadable(entry, size)) return entry;
    throw failure('video 缓存移动后文件不可用');
  } catch (error) {
    warn('save', error);
    if (isStillReadable(file, size)) return file;
    throw error;
  }
}

export const removeCachedVideo = (owner: Did, item: MediaItem): void =>
  fileSystem.remove(entryOf(owner, item));

function isStillReadable(file: string, size: number): boolean {
  try {
    return isReadable(file, size);
  } catch (error) {
    warn('fallback', error);
    return false;
  }
}

const failure = (message: string) => new ServiceError('ERR_VIDEO_CACHE', message);

function warn(stage: string, error: unknown): void {
  const { code } = Object(error);
  console.warn('[video-cache] operation_failed', { stage, code, message: messageOf(error) });
}
