import type { Did } from '@/lib/did';
import type { LoadOptions } from '@/lib/joined-loads';
import { validFileChunks } from '@/services/chat/codecs/media-items';
import { FILE_TRANSFER_MAX_BYTES } from '@/services/chat/codecs/media-limits';
import { ServiceError } from '@/services/http/service-error';
import {
  type FileReference,
  fileCacheKey,
  fileSource,
  fileSourceSize,
} from '@/services/media/cache-keys';
import { readCachedFile, storeFile } from '@/services/media/file-cache';
import { mediaTransfer } from '@/services/media/transfer/media-transfer';
import { assertTransferActive } from '@/services/media/transfer/transfer-cancellation';

/** Downloads a file into the cache, unless it is already there. */
export const createFileTransfer = (transfer: Pick<typeof mediaTransfer, 'downloadMediaChunks'>) =>
  async function receiveFile(
    owner: Did,
    file: FileReference,
    options: LoadOptions = {},
  ): Promise<string> {
    const { signal, onProgress } = options;
    requireManifest(file);
    const size = fileSourceSize(file);
    if (!Number.isSafeInteger(size) || size < 0 || size > FILE_TRANSFER_MAX_BYTES) {
      throw new ServiceError('ERR_FILE_SIZE', 'File size unavailable or over limit');
    }
    // This call is only made because it throws if the reference is incomplete.
    fileCacheKey(owner, file);
    assertTransferActive(signal);
    const cached = readCachedFile(owner, file);
    if (cached) {
      onProgress?.(1);
      return cached;
    }
    const source = fileSource(file);
    return transfer.downloadMediaChunks(owner, {
      kind: 'file',
      refs: source.kind === 'single' ? [source.ref] : source.chunks.refs,
      ...{ size, signal, onProgress },
      publish: (merged) => storeFile(owner, file, merged, { consume: true, signal }),
    });
  };

function requireManifest(file: FileReference): void {
  if (!('mime' in file)) return;
  const { fileChunks, videoChunks } = file;
  if (!videoChunks && (!fileChunks || validFileChunks(fileChunks))) return;
  throw new ServiceError('ERR_FILE_MANIFEST', 'Invalid file manifest');
}

export const receiveFile = createFileTransfer(mediaTransfer);
