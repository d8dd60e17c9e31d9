import type { FileSystem, Transfer } from '@/platform/file-system';
import { ServiceError } from '@/services/http/service-error';

interface MediaIoPorts {
  fileSystem: Pick<
    FileSystem,
    'cacheFolder' | 'read' | 'write' | 'remove' | 'upload' | 'download'
  >;
  serverTimeNow(): number;
}

/** Moves whole objects to and from presigned addresses. Nothing is tried twice here. */
export function createMediaIo({ fileSystem, serverTimeNow }: MediaIoPorts) {
  let files = 0;

  /** The system moves files, not bytes, so each object passes through one. */
  async function withFile<T>(kind: 'up' | 'dl', task: (file: string) => Promise<T>): Promise<T> {
    const file = `${fileSystem.cacheFolder}m${kind}-${serverTimeNow()}-${files++}.bin`;
    try {
      return await task(file);
    } finally {
      try {
        fileSystem.remove(file);
      } catch (error) {
        const message = error instanceof Error ? error.message : error;
        console.warn(`[media] ${kind === 'up' ? 'upload' : 'download'}_cleanup_failed`, { message });
      }
    }
  }

  const put = async (
    file: string,
    url: string,
    what: string,
    onProgress?: (done: number, total: number) => void,
  ): Promise<number> =>
    successOf(
      fileSystem.upload(file, url, { method: 'PUT', onProgress }),
      'ERR_UPLOAD',
      `${what}上传失败`,
    );

  const fetchInto = (url: string, file: string, what: string): Promise<number> =>
    successOf(fileSystem.download(url, file), 'ERR_DOWNLOAD', `${what}下载失败`);

  return {
    /** `onProgress` hears a number from 0 to 1. With an `id` the log tells how it goes. */
    async uploadCiphertext(
      url: string,
      bytes: Uint8Array,
      onProgress?: (done: number) => void,
      id?: string,
    ): Promise<void> {
      const log = logOf(id);
      const begun = serverTimeNow();
      const ms = () => serverTimeNow() - begun;
      try {
        await withFile('up', async (file) => {
          fileSystem.write(file, bytes);
          log('upload_start', { bytes: bytes.length, temporaryWriteMs: ms() });
          let tenths = -1;
          const report = (sent: number, total: number) => {
            if (total <= 0) return;
            onProgress?.(Math.min(1, sent / total));
            const reached = Math.floor((sent * 10) / total);
            if (reached !== tenths) log('upload_progress', { sent, total, ms: ms() });
            tenths = reached;
          };
          const status = await put(file, url, 'media ', onProgress && report);
          log('upload_ok', { status, ms: ms() });
        });
      } catch (error) {
        console.warn('[media] upload_failed', { id, bytes: bytes.length, ms: ms(), error });
        throw error;
      }
    },

    downloadCiphertext: (url: string): Promise<Uint8Array> =>
      withFile('dl', async (file) => {
        await fetchInto(url, file, 'media ');
        return fileSystem.read(file);
      }),

    /** For pictures that everybody may see. */
    async uploadFileRaw(url: string, file: string): Promise<void> {
      await put(file, url, '头像');
    },

    async downloadToFile(url: string, file: string): Promise<string> {
      await fetchInto(url, file, '头像');
      return file;
    },
  };
}

async function successOf({ response }: Transfer, code: string, text: string): Promise<number> {
  const status = (await response)?.status;
  if (status && status >= 200 && status < 300) return status;
  throw new ServiceError(code, `${text} HTTP ${status ?? '(无响应)'}`, status);
}

const logOf = (id: string | undefined) => (event: string, fields: object) => {
  if (id) console.info(`[media.video] ${event}`, { id, ...fields });
};
