import { serverTimeNow } from '@/core/server-clock';
import { hasCode } from '@/lib/errors';
import { fileSystem, type Transfer } from '@/platform/storage/file-system';
import { ServiceError } from '@/services/http/service-error';
import { assertTransferActive } from '@/services/media/transfer/transfer-cancellation';
import { transferRequests } from '@/services/media/transfer/transfer-requests';
import { withTemporaryFile } from './temporary-file';

// This module uploads and downloads whole objects at presigned addresses. It never repeats a failed
// request. `files` numbers its temporary files.

let files = 0;

/**
 * A temporary file for an encrypted object, because `fileSystem` can only transfer files, not bytes
 * in memory.
 */
const newFile = (kind: 'mup' | 'mdl'): string =>
  `${fileSystem.cacheFolder}${kind}-${serverTimeNow()}-${files++}.bin`;

export interface ObjectOptions {
  /** Called with a number from 0 to 1. */
  onProgress?: ((done: number) => void) | undefined;
  signal?: AbortSignal | undefined;
}

export async function uploadCiphertext(
  url: string,
  bytes: Uint8Array,
  { onProgress, signal }: ObjectOptions = {},
): Promise<void> {
  const begun = serverTimeNow();
  const report = (sent: number, total: number) => {
    if (total > 0) onProgress?.(Math.min(1, sent / total));
  };

  const file = newFile('mup');
  try {
    assertTransferActive(signal);
    await withTemporaryFile(file, '[media] upload_cleanup_failed', async () => {
      fileSystem.write(file, bytes);
      const options = { method: 'PUT', onProgress: onProgress && report } as const;
      const transfer = fileSystem.upload(file, url, options);
      const cancel = () => void transfer.cancel();
      signal?.addEventListener('abort', cancel, { once: true });
      await requireSuccess(transfer, 'media 上传').finally(() =>
        signal?.removeEventListener('abort', cancel),
      );
    });
  } catch (error) {
    const ms = serverTimeNow() - begun;
    console.warn('[media] upload_failed', { bytes: bytes.length, ms, error });
    throw error;
  }
}

/**
 * Downloads an encrypted object. Fails if it doesn't have exactly the expected size, or if the
 * server stops sending.
 */
export async function downloadCiphertext(
  url: string,
  expectedBytes: number,
  { onProgress = () => {}, signal = new AbortController().signal }: ObjectOptions = {},
): Promise<Uint8Array> {
  const file = newFile('mdl');
  return withTemporaryFile(file, '[media] download_cleanup_failed', async () => {
    await transferRequests
      .downloadTransferFile(url, expectedBytes, onProgress, { file: () => file }, signal)
      .catch((error) => {
        throw hasCode(error, 'ERR_DOWNLOAD') ? refusal('DOWNLOAD', 'media 下载', error) : error;
      });
    return fileSystem.readAsync(file);
  });
}

/** Uploads a file without encryption, for pictures that everybody may see. */
export async function uploadFileRaw(url: string, file: string): Promise<void> {
  await requireSuccess(fileSystem.upload(file, url, { method: 'PUT' }), '头像上传');
}

async function requireSuccess({ response }: Transfer, what: string): Promise<void> {
  const status = (await response)?.status;
  if (!status || status < 200 || status > 299) throw refusal('UPLOAD', what, { status });
}

const refusal = (kind: 'UPLOAD' | 'DOWNLOAD', what: string, { status }: { status?: number }) =>
  new ServiceError(`ERR_${kind}`, `${what}失败 HTTP ${status ?? '(无响应)'}`, status);
