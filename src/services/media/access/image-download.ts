import { VIDEO_DOWNLOAD_IDLE_TIMEOUT_MS as IDLE_MS } from '@/services/chat/codecs/media-limits';
import { ServiceError } from '@/services/http/service-error';
import { downloadCiphertext } from '@/services/media/objects/media-io';

export const imageCancelled = () => new Error('ERR_IMAGE_CANCELLED');

/** Which error a failed picture download gets, by the code of the error from `downloadCiphertext`. */
const FAILURES: Record<string, (status?: number) => Error> = {
  ERR_CANCELLED: imageCancelled,
  ERR_TIMEOUT: () =>
    new ServiceError('ERR_TIMEOUT', `Image download received no new bytes for ${IDLE_MS}ms`),
  ERR_DOWNLOAD: (status) =>
    new ServiceError('ERR_DOWNLOAD', `Image download HTTP ${status ?? 'empty'}`, status),
  ERR_VIDEO_SIZE: () =>
    new ServiceError('ERR_IMAGE_SIZE', 'Image ciphertext size does not match reference'),
};

/**
 * Downloads an encrypted picture. Small pictures load without asking the user, so a sender may
 * state too small a size. That is why a file of another size isn't read into memory.
 */
export const downloadImageCiphertext: typeof downloadCiphertext = (...request) =>
  downloadCiphertext(...request).catch((error) => {
    throw FAILURES[error?.code]?.(error.status) ?? error;
  });
