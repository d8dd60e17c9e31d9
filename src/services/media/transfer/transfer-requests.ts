import { hasCode, messageOf } from '@/lib/errors';
import { hideUrls } from '@/lib/hide-urls';
import { fileSystem } from '@/platform/storage/file-system';
import { VIDEO_DOWNLOAD_IDLE_TIMEOUT_MS } from '@/services/chat/codecs/media-limits';
import { ServiceError } from '@/services/http/service-error';
import { assertTransferActive } from './transfer-cancellation';
import { createTransferIo } from './transfer-io';
import type { TransferWorkspace } from './transfer-workspace';

/** From 0 to 1. */
type OnProgress = (progress: number) => void;

/** One sealed chunk to or from its presigned address. */
export function createTransferRequests(files: typeof fileSystem) {
  const io = createTransferIo(files);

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

    /** Gives the file, which has exactly the expected size. One that brings nothing new is given up. */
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
      let failure: unknown;
      let cancelling: Promise<void> | undefined;
      let timer: ReturnType<typeof setTimeout> | undefined;

      const download = files.download(url, file, {
        foreground: true,
        onProgress(written) {
          if (failure || !Number.isFinite(written) || written <= received) return;
          received = written;
          // Nobody reads it any more, and it could fill the disk.
          if (received > expectedBytes) return stop(wrongSize());
          watch();
          onProgress(Math.min(1, received / expectedBytes));
        },
      });

      function watch(): void {
        clearTimeout(timer);
        timer = setTimeout(() => {
          const state = `${VIDEO_DOWNLOAD_IDLE_TIMEOUT_MS}ms 无新增字节，已接收 ${received}/${expectedBytes}`;
          stop(new ServiceError('ERR_TIMEOUT', `video 下载连续 ${state}`));
        }, VIDEO_DOWNLOAD_IDLE_TIMEOUT_MS);
      }

      function stop(reason: unknown): void {
        if (failure) return;
        failure = reason;
        clearTimeout(timer);
        cancelling = download.cancel().catch((error) => {
          const details = { code: Object(error).code, message: hideUrls(messageOf(error)) };
          console.warn('[transfer-io] 取消超时下载失败:', details);
          failure = new ServiceError('ERR_VIDEO_DOWNLOAD_CANCEL', 'video 下载取消失败');
        });
      }

      const cancel = () => {
        try {
          assertTransferActive(signal);
        } catch (error) {
          stop(error);
        }
      };
      signal.addEventListener('abort', cancel, { once: true });
      watch();
      try {
        const answer = await download.response;
        await cancelling;
        if (failure) throw failure;
        assertTransferActive(signal);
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
        signal.removeEventListener('abort', cancel);
      }
    },
  };
}
