import { serverTimeNow } from '@/core/server-clock';
import { fileSystem } from '@/platform/storage/file-system';
import { VIDEO_DOWNLOAD_IDLE_TIMEOUT_MS as IDLE_MS } from '@/services/chat/codecs/media-limits';
import { ServiceError } from '@/services/http/service-error';
import { withTemporaryFile } from '@/services/media/objects/temporary-file';
import { transferRequests } from '@/services/media/transfer/transfer-requests';

export const imageCancelled = () => new Error('ERR_IMAGE_CANCELLED');

/**
 * Which error a failed picture download gets, by the code of the error from `downloadTransferFile`.
 */
const FAILURES: Record<string, (status?: number) => Error> = {
  ERR_CANCELLED: imageCancelled,
  ERR_TIMEOUT: () =>
    new ServiceError('ERR_TIMEOUT', `Image download received no new bytes for ${IDLE_MS}ms`),
  ERR_DOWNLOAD: (status) =>
    new ServiceError('ERR_DOWNLOAD', `Image download HTTP ${status ?? 'empty'}`, status),
  ERR_VIDEO_SIZE: () =>
    new ServiceError('ERR_IMAGE_SIZE', 'Image ciphertext size does not match reference'),
};

let count = 0;

/**
 * Downloads an encrypted picture. Small pictures load without asking the user, so a sender may
 * state too small a size. That is why a file of another size isn't read into memory.
 */
export async function downloadImageCiphertext(
  url: string,
  expectedBytes: number,
  onProgress: (progress: number) => void,
  signal: AbortSignal,
): Promise<Uint8Array> {
  const file = `${fileSystem.cacheFolder}image-download-${serverTimeNow()}-${count++}.bin`;
  return withTemporaryFile(file, '[image-download] cleanup_failed', async () => {
    await transferRequests
      .downloadTransferFile(url, expectedBytes, onProgress, { file: () => file }, signal)
      .catch((error) => {
        throw FAILURES[error?.code]?.(error.status) ?? error;
      });
    return fileSystem.readAsync(file);
  });
}
