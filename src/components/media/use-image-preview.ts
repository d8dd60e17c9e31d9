import type { FrameMediaRef } from '@/services/chat/codecs/media-items';
import {
  type DecryptedMediaState,
  useDecryptedMedia,
  useSmallPicture,
} from './use-decrypted-media';

/**
 * The small preview of a picture. The full picture replaces a missing preview only if no download
 * is needed.
 */
export function useImagePreview(
  preview?: FrameMediaRef,
  full?: FrameMediaRef,
  localUri?: string,
): Pick<DecryptedMediaState, 'uri' | 'onError'> {
  const small = useSmallPicture(preview);
  const fallsBack =
    !preview || small.failed || (small.uri === null && small.progress === undefined);
  const large = useDecryptedMedia(
    fallsBack ? full : undefined,
    fallsBack ? localUri : undefined,
    FROM_DEVICE,
  );
  return fallsBack ? large : small;
}

const FROM_DEVICE = { autoDownload: false };
