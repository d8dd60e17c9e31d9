import type { Did } from '@/lib/did';
import { isHarmlessPicture } from '@/lib/picture-size';
import { createSharedRuns } from '@/lib/shared-runs';
import { fileSystem } from '@/platform/storage/file-system';
import type { FrameMediaRef } from '@/services/chat/codecs/media-items';
import { ServiceError } from '@/services/http/service-error';
import { imageCacheKey } from './cache-keys';
import { cachedCopy } from './media-folders';
import { isReadable, placeFile } from './place-file';

// This file stores decrypted pictures on the device, so that received ones are downloaded only
// once, and sent ones never.

const saves = createSharedRuns<string>();

const entryOf = (owner: Did, ref: FrameMediaRef): string =>
  cachedCopy('images-v1', `${imageCacheKey(owner, ref)}.img`);

const aboutOf = ({ sha256 }: FrameMediaRef) => ({ sha: sha256.slice(0, 12) });

/** How many bytes at the beginning of a picture are usually enough to tell its kind and size. */
const HEAD_BYTES = 64 * 1024;

/** Cached pictures that were found to be drawable since the app started. */
const checked = new Set<string>();

/**
 * Whether the cached picture exists and can be drawn. Sent pictures, and those that earlier
 * versions of the app have stored, may be vector graphics or have too many pixels.
 */
function isUsable(entry: string, size: number): boolean {
  if (!isReadable(entry, size)) return false;
  if (checked.has(entry)) return true;
  const file = fileSystem.open(entry, 'read');
  try {
    if (!isHarmlessPicture(file.read(HEAD_BYTES))) return false;
  } finally {
    file.close();
  }
  checked.add(entry);
  return true;
}

/**
 * Finds a picture in the cache. Reads at most the beginning of the file, so it is fast enough to
 * call while drawing.
 */
export function cachedImage(owner: Did, ref: FrameMediaRef): string | null {
  const entry = entryOf(owner, ref);
  return isUsable(entry, ref.size) ? entry : null;
}

/** Finds a picture in the cache. If it is damaged or can't be drawn, it is removed. */
export function readCachedImage(owner: Did, ref: FrameMediaRef): string | null {
  const entry = entryOf(owner, ref);
  try {
    if (isUsable(entry, ref.size)) return entry;
  } catch (error) {
    console.warn('[image-cache] read_failed', { ...aboutOf(ref), error });
  }
  try {
    fileSystem.remove(entry);
  } catch (error) {
    warnOfCleanup(error);
  }
  return null;
}

export async function saveCachedImage(
  owner: Did,
  ref: FrameMediaRef,
  bytes: Uint8Array,
): Promise<string> {
  if (bytes.length !== ref.size) {
    throw new ServiceError('ERR_IMAGE_SIZE', 'Image cache size does not match reference');
  }
  const target = entryOf(owner, ref);
  return saves.run(target, async () => {
    try {
      const fill = (staging: string) => fileSystem.writeAsync(staging, bytes);
      const unfinished = () => failure('Image staging file is incomplete');
      const unreadable = () => failure('Image cache file is unreadable');
      return (
        readCachedImage(owner, ref) ??
        (await placeFile({
          ...{ target, size: ref.size, fill, unfinished, unreadable },
          onCleanupFailure: warnOfCleanup,
        }))
      );
    } catch (error) {
      console.warn('[image-cache] save_failed', { ...aboutOf(ref), error });
      throw error;
    }
  });
}

/** Deletes a picture from the cache. Throws if its file is still there afterwards. */
export function invalidateImageCache(owner: Did, ref: FrameMediaRef): void {
  const entry = entryOf(owner, ref);
  fileSystem.remove(entry);
  if (!fileSystem.info(entry)) return;
  throw new ServiceError(
    'ERR_IMAGE_CACHE_INVALIDATE',
    'Image cache file still exists after deletion',
  );
}

const failure = (message: string) => new ServiceError('ERR_IMAGE_CACHE', message);

const warnOfCleanup = (error: unknown) => console.warn('[image-cache] cleanup_failed', { error });
