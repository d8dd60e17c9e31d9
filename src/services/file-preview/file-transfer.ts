import type { Did } from '@/lib/did';
import type { LoadOptions } from '@/lib/joined-loads';
import { FILE_TRANSFER_MAX_BYTES } from '@/services/chat/codecs/media-limits';
import { ServiceError } from '@/services/http/service-error';
import { type FileReference, fileSource, fileSourceSize } from '@/services/media/cache-keys';
import { readCachedFile, storeFile } from '@/services/media/file-cache';
import { mediaTransfer } from '@/services/media/transfer/media-transfer';

/**
 * Downloads a file into the cache, unless it is already there. Fails if the reference is
 * incomplete.
 */
export async function receiveFile(
  owner: Did,
  file: FileReference,
  { signal, onProgress }: LoadOptions = {},
): Promise<string> {
  const cached = readCachedFile(owner, file);
  if (cached) {
    onProgress?.(1);
    return cached;
  }
  const size = fileSourceSize(file);
  if (size > FILE_TRANSFER_MAX_BYTES) {
    throw new ServiceError('ERR_FILE_SIZE', 'File size unavailable or over limit');
  }
  const source = fileSource(file);
  return mediaTransfer.downloadMediaChunks(owner, {
    kind: 'file',
    refs: source.kind === 'single' ? [source.ref] : source.chunks.refs,
    ...{ size, signal, onProgress },
    publish: (merged) => storeFile(owner, file, merged, { consume: true, signal }),
  });
}
