import type { Did } from '@/lib/did';
import { messageOf } from '@/lib/errors';
import { hideUrls } from '@/lib/hide-urls';
import { createJoinedLoads, type LoadOptions } from '@/lib/joined-loads';
import { isHarmlessPicture, pictureSize } from '@/lib/picture-size';
import type { FrameMediaRef } from '@/services/chat/codecs/media-items';
import { openLargeMedia } from '@/services/crypto/media';
import { ServiceError } from '@/services/http/service-error';
import { imageCacheKey } from '@/services/media/cache-keys';
import { whileCopied } from '@/services/media/copies-under-way';
import { readCachedImage, saveCachedImage } from '@/services/media/image-cache';
import { mediaKey, presignMedia } from '@/services/media/objects/media-gateway';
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
    const report = (progress: number) => onProgress(Math.min(MOST_PROGRESS, progress));
    const download = async () => {
      const url = await step(presignMedia(mediaKey(sha256), 'get'));
      return downloadImageCiphertext(url, size + SEAL_BYTES, report, signal);
    };
    // The download is repeated after network errors. Otherwise a failed preview would stay grey
    // until the chat is opened again.
    const ciphertext = await step(startTransferNetwork('download_object', download, signal).result);
    const keys = { ck: b64ToBytes(ck), nonce: b64ToBytes(nonce), sha256, size };
    const bytes = await step(openLargeMedia(ciphertext, keys, { consume: true }));
    checkPixels(bytes, isSmall);
    return saveCachedImage(owner, { ck, nonce, sha256, size }, bytes);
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
 * Rejects pictures with too many pixels. Drawing one would crash the app each time its chat is
 * opened.
 */
function checkPixels(bytes: Uint8Array, isSmall: boolean): void {
  const told = isSmall && pictureSize(bytes);
  const isFine = isSmall
    ? !!told && told.width * told.height <= MOST_SMALL_PIXELS
    : isHarmlessPicture(bytes);
  if (!isFine) throw new ServiceError('ERR_IMAGE_PIXELS', 'Image has too many pixels');
}

function warnOf({ sha256 }: FrameMediaRef, error: unknown): void {
  const { code, status } = Object(error);
  const message = hideUrls(messageOf(error));
  console.warn('[image-transfer] load_failed', { sha: sha256.slice(0, 12), code, status, message });
}

export const { resolveImage } = createImageTransfer({ presignMedia });
