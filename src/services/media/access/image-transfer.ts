import type { Did } from '@/lib/did';
import { messageOf } from '@/lib/errors';
import { hideUrls } from '@/lib/hide-urls';
import { createJoinedLoads, type LoadOptions } from '@/lib/joined-loads';
import { isHarmlessPicture, isHugePhoto, pictureSize } from '@/lib/picture-size';
import { UNPACKS_WHOLE } from '@/platform/media/image';
import { fileSystem } from '@/platform/storage/file-system';
import type { FrameMediaRef } from '@/services/chat/codecs/media-items';
import { openLargeMedia } from '@/services/crypto/media';
import { ServiceError } from '@/services/http/service-error';
import { imageCacheKey } from '@/services/media/cache-keys';
import { whileCopied } from '@/services/media/copies-under-way';
import { readCachedImage, saveCachedImage } from '@/services/media/image-cache';
import { mediaKey, presignMedia } from '@/services/media/objects/media-gateway';
import { withTemporaryFile } from '@/services/media/objects/temporary-file';
import { smallerPicture } from '@/services/media/smaller-picture';
import { startTransferNetwork } from '@/services/media/transfer/transfer-network';
import { SEAL_BYTES } from '@/services/media/transfer/transfer-storage';
import { b64ToBytes } from '@/services/store/bytes';
import { downloadImageCiphertext, imageCancelled } from './image-download';

/**
 * The highest progress that is reported, because a downloaded picture still has to be decrypted.
 */
const MOST_PROGRESS = 0.99;

/**
 * The most pixels of a picture that loads without asking the user, such as a preview. Many messages
 * can bring one at the same time.
 */
const MOST_SMALL_PIXELS = 25_000_000;

/** The longest side of such a picture once it is on this device. It is never shown larger. */
const SMALL_SIDE = 1280;
/** The longest side of a huge photo once it is on this device: as in the photos of most phones. */
const PHOTO_SIDE = 4096;

export interface ImageLoadOptions extends LoadOptions {
  /** With `false`, only the cache is searched. */
  download?: boolean;
  /** Whether the picture loads without asking the user, like the preview of a message or a link. */
  isSmall?: boolean;
}

interface ImageTransferPorts {
  presignMedia: typeof presignMedia;
}

export function createImageTransfer({ presignMedia }: ImageTransferPorts) {
  const loads = createJoinedLoads<string>(imageCancelled);

  async function fetchImage(
    owner: Did,
    { ck, nonce, sha256, size }: FrameMediaRef,
    { signal, onProgress }: Required<LoadOptions>,
    isSmall: boolean,
  ): Promise<string> {
    async function step<T>(work: Promise<T>): Promise<T> {
      const result = await work;
      if (signal.aborted) throw imageCancelled();
      return result;
    }
    const options = {
      signal,
      onProgress: (progress: number) => onProgress(Math.min(MOST_PROGRESS, progress)),
    };
    const download = async () => {
      const url = await step(presignMedia(mediaKey(sha256), 'get'));
      return downloadImageCiphertext(url, size + SEAL_BYTES, options);
    };
    // The download is repeated after network errors. Otherwise a failed preview would stay grey
    // until the chat is opened again.
    const ciphertext = await step(startTransferNetwork('download_object', download, signal).result);
    const keys = { ck: b64ToBytes(ck), nonce: b64ToBytes(nonce), sha256, size };
    const bytes = await step(openLargeMedia(ciphertext, keys, { consume: true }));
    const kept = await step(withinSide(bytes, longestSide(bytes, isSmall)));
    return saveCachedImage(owner, { ck, nonce, sha256, size }, kept);
  }

  return {
    /**
     * Returns the address of the decrypted picture. Several calls at the same time share one
     * download.
     */
    async resolveImage(
      owner: Did,
      ref: FrameMediaRef,
      { download, isSmall = false, ...options }: ImageLoadOptions = {},
    ): Promise<string | null> {
      if (options.signal?.aborted) throw imageCancelled();
      const cached = readCachedImage(owner, ref);
      if (cached || download === false) return cached;
      return loads.load(imageCacheKey(owner, ref), options, (load) =>
        whileCopied(owner, ref, fetchImage(owner, ref, load, isSmall)).catch((error) => {
          if (!load.signal.aborted) warnOf(ref, error);
          throw error;
        }),
      );
    },
  };
}

/**
 * How long a side of the picture may be on this device. `undefined` if it stays as it is. Throws if
 * it has so many pixels that drawing it would crash the app each time its chat is opened.
 */
function longestSide(bytes: Uint8Array, isSmall: boolean): number | undefined {
  if (!isSmall) {
    if (!isHarmlessPicture(bytes)) throw tooManyPixels();
    return UNPACKS_WHOLE && isHugePhoto(bytes) ? PHOTO_SIDE : undefined;
  }
  const told = pictureSize(bytes);
  if (!told || told.width * told.height > MOST_SMALL_PIXELS) throw tooManyPixels();
  return Math.max(told.width, told.height) > SMALL_SIDE ? SMALL_SIDE : undefined;
}

/**
 * Makes a picture small enough. The result has the given length, because the cache finds damaged
 * files by it. Whatever draws a picture ignores what follows it in its file.
 */
async function withinSide(
  picture: Uint8Array,
  longest?: number,
  length = picture.length,
): Promise<Uint8Array> {
  if (!longest) return picture;
  const file = `${fileSystem.cacheFolder}image-download-${crypto.randomUUID()}`;
  const small = await withTemporaryFile(file, '[image-transfer] cleanup_failed', async () => {
    await fileSystem.writeAsync(file, picture);
    return smallerPicture(file, longest).catch((error) => {
      throw tooManyPixels(messageOf(error));
    });
  });
  // A tiny file can hold a large picture of a single colour, and gets longer by being drawn.
  if (small.length > length) return withinSide(small, longest / 2, length);
  const kept = new Uint8Array(length);
  kept.set(small);
  return kept;
}

const tooManyPixels = (message = 'Image has too many pixels') =>
  new ServiceError('ERR_IMAGE_PIXELS', message);

function warnOf({ sha256 }: FrameMediaRef, error: unknown): void {
  const { code, status } = Object(error);
  const message = hideUrls(messageOf(error));
  console.warn('[image-transfer] load_failed', { sha: sha256.slice(0, 12), code, status, message });
}

export const { resolveImage } = createImageTransfer({ presignMedia });
