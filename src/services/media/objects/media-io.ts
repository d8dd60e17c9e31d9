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

export interface UploadOptions {
  /** Called with a number from 0 to 1. */
  onProgress?: ((done: number) => void) | undefined;
  signal?: AbortSignal | undefined;
  /** The id under which the progress is logged. Without it, only failures are logged. */
  id?: string | undefined;
}

export async function uploadCiphertext(
  url: string,
  bytes: Uint8Array,
  { onProgress, signal, id }: UploadOptions = {},
): Promise<void> {
  const begun = serverTimeNow();
  const ms = () => serverTimeNow() - begun;
  const log = (event: string, fields: object) => {
    if (id) console.info(`[media.video] ${event}`, { id, ...fields });
  };

  let tenths = -1;
  const report = (sent: number, total: number) => {
    if (total <= 0) return;
    onProgress?.(Math.min(1, sent / total));
    const reached = Math.floor((sent * 10) / total);
    if (reached !== tenths) log('upload_progress', { sent, total, ms: ms() });
    tenths = reached;
  };

  const file = newFile('mup');
  try {
    assertTransferActive(signal);
    await withTemporaryFile(file, '[media] upload_cleanup_failed', async () => {
      fileSystem.write(file, bytes);
      log('upload_start', { bytes: bytes.length, temporaryWriteMs: ms() });
      const options = { method: 'PUT', onProgress: onProgress && report } as const;
      const transfer = fileSystem.upload(file, url, options);
      const cancel = () => void transfer.cancel();
      signal?.addEventListener('abort', cancel, { once: true });
      const status = await success(transfer, 'UPLOAD', 'media 上传').finally(() =>
        signal?.removeEventListener('abort', cancel),
      );
      log('upload_ok', { status, ms: ms() });
    });
  } catch (error) {
    console.warn('[media] upload_failed', { id, bytes: bytes.length, ms: ms(), error });
    throw error;
  }
}

/**
 * Downloads an encrypted object. Fails if it doesn't have exactly the expected size, or if the
 * server stops sending.
 */
export async function downloadCiphertext(url: string, expectedBytes: number): Promise<Uint8Array> {
  const file = newFile('mdl');
  const { signal } = new AbortController();
  return withTemporaryFile(file, '[media] download_cleanup_failed', async () => {
    await transferRequests
      .downloadTransferFile(url, expectedBytes, () => {}, { file: () => file }, signal)
      .catch((error) => {
        throw hasCode(error, 'ERR_DOWNLOAD') ? refusal('DOWNLOAD', 'media 下载', error) : error;
      });
    return fileSystem.readAsync(file);
  });
}

/** Uploads a file without encryption, for pictures that everybody may see. */
export async function uploadFileRaw(url: string, file: string): Promise<void> {
  await success(fileSystem.upload(file, url, { method: 'PUT' }), 'UPLOAD', '头像上传');
}

async function success(
  { response }: Transfer,
  kind: 'UPLOAD' | 'DOWNLOAD',
  what: string,
): Promise<number> {
  const status = (await response)?.status;
  if (status && status >= 200 && status < 300) return status;
  throw refusal(kind, what, { status });
}

const refusal = (kind: 'UPLOAD' | 'DOWNLOAD', what: string, { status }: { status?: number }) =>
  new ServiceError(`ERR_${kind}`, `${what}失败 HTTP ${status ?? '(无响应)'}`, status);
