import { messageOf } from '@/lib/errors';
import { hideUrls } from '@/lib/hide-urls';
import { fileSystem } from '@/platform/storage/file-system';
import { VIDEO_DOWNLOAD_IDLE_TIMEOUT_MS } from '@/services/chat/codecs/media-limits';
import { ServiceError } from '@/services/http/service-error';
import { assertTransferActive, transferCancelled } from './transfer-cancellation';
import { transferIo } from './transfer-io';
import type { TransferWorkspace } from './transfer-workspace';

/**
 * A download is stopped once it exceeds its expected size by this much. Not sooner, because the
 * error text of a refused one can be longer than the requested file.
 */
const MOST_SURPLUS_BYTES = 1024 * 1024;

/** Called with a number from 0 to 1. */
type OnProgress = (progress: number) => void;

interface RequestPorts {
  files: Pick<typeof fileSystem, 'info' | 'upload' | 'download'>;
  io: Pick<typeof transferIo, 'assertTransferFile' | 'removeTransferTemp'>;
}

/**
 * Uploads or downloads one encrypted file at its presigned address, for example a picture or a
 * chunk of a video.
 */
export function createTransferRequests({ files, io }: RequestPorts) {
  return {
    async uploadTransferFile(
      url: string,
      file: string,
      onProgress: OnProgress,
      signal: AbortSignal,
    ): Promise<void> {
      assertTransferActive(signal);
      const size = files.info(file)?.size ?? 0;
      const upload = files.upload(file, url, {
        method: 'PUT',
        foreground: true,
        onProgress(sent, total) {
          const expected = total > 0 ? total : size;
          if (expected > 0 && !signal.aborted) onProgress(Math.min(1, sent / expected));
        },
      });
      let cancelling: Promise<void> | undefined;
      const cancel = () => {
        cancelling ??= upload.cancel().catch(({ code }) => {
          console.warn('[transfer-io] upload_cancel_failed', { code });
        });
      };
      signal.addEventListener('abort', cancel, { once: true });
      try {
        const answer = await upload.response;
        assertTransferActive(signal);
        requireSuccess(answer, 'ERR_UPLOAD', 'Media upload HTTP', '(no response)');
      } finally {
        signal.removeEventListener('abort', cancel);
        await cancelling;
      }
    },

    /** Returns a file of exactly the expected size. Gives up if no new bytes arrive for a while. */
    async downloadTransferFile(
      url: string,
      expectedBytes: number,
      onProgress: OnProgress,
      workspace: Pick<TransferWorkspace, 'file'>,
      signal: AbortSignal,
    ): Promise<string> {
      assertTransferActive(signal);
      const file = workspace.file('bin');
      let received = 0;
      let failure: ServiceError | undefined;
      let cancelling: Promise<void> | undefined;
      let timer: ReturnType<typeof setTimeout> | undefined;

      const download = files.download(url, file, {
        foreground: true,
        onProgress(written) {
          if (failure || signal.aborted || !Number.isFinite(written) || written <= received) return;
          received = written;
          // The file is already invalid, and the rest would only fill the disk.
          if (received > expectedBytes + MOST_SURPLUS_BYTES) return stop(wrongSize());
          watch();
          onProgress(Math.min(1, received / expectedBytes));
        },
      });

      function watch(): void {
        clearTimeout(timer);
        timer = setTimeout(() => {
          const idle = `${VIDEO_DOWNLOAD_IDLE_TIMEOUT_MS}ms 无新增字节，已接收 ${received}/${expectedBytes}`;
          stop(new ServiceError('ERR_TIMEOUT', `video 下载连续 ${idle}`));
        }, VIDEO_DOWNLOAD_IDLE_TIMEOUT_MS);
      }

      function stop(reason: ServiceError): void {
        if (failure) return;
        failure = reason;
        cancelling = download.cancel().catch((error) => {
          const details = { code: Object(error).code, message: hideUrls(messageOf(error)) };
          console.warn('[transfer-io] 取消超时下载失败:', details);
          failure = new ServiceError('ERR_VIDEO_DOWNLOAD_CANCEL', 'video 下载取消失败');
        });
      }

      const onAbort = () => stop(transferCancelled());
      signal.addEventListener('abort', onAbort, { once: true });
      watch();
      try {
        const answer = await download.response;
        if (failure) throw failure;
        requireSuccess(answer, 'ERR_DOWNLOAD', 'video 下载失败 HTTP', '(无响应)');
        io.assertTransferFile(file, expectedBytes, 'validate_cipher_chunk', WRONG_SIZE);
        onProgress(1);
        return file;
      } catch (error) {
        await cancelling;
        io.removeTransferTemp(file);
        throw failure ?? error;
      } finally {
        clearTimeout(timer);
        signal.removeEventListener('abort', onAbort);
      }
    },
  };
}

const WRONG_SIZE = 'video ciphertext size does not match manifest';
const wrongSize = () => new ServiceError('ERR_VIDEO_SIZE', WRONG_SIZE);

function requireSuccess(
  answer: { status: number } | null,
  code: string,
  message: string,
  noAnswer: string,
): void {
  const status = answer?.status;
  if (status && status >= 200 && status < 300) return;
  throw new ServiceError(code, `${message} ${status ?? noAnswer}`, status);
}

export const transferRequests = createTransferRequests({ files: fileSystem, io: transferIo });
