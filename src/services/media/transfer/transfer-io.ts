import { serverTimeNow } from '@/core/server-clock';
import { logFailure } from '@/lib/errors';
import { type FileHandle, fileSystem } from '@/platform/storage/file-system';
import { ServiceError } from '@/services/http/service-error';
import {
  type StorageSnapshot,
  TRANSFER_STORAGE_RESERVE_BYTES,
  TransferStorageError,
} from './transfer-storage';
import type { TransferWorkspace } from './transfer-workspace';

/** Reads the source files of transfers, and creates their temporary files. */
export function createTransferIo(files: typeof fileSystem) {
  let count = 0;

  const newFile = (extension: 'bin' | 'source'): string =>
    `${files.cacheFolder}mvideo-${serverTimeNow()}-${count++}.${extension}`;

  /** Undefined if the system doesn't report the free space. */
  function availableTransferBytes(): number | undefined {
    try {
      const available = files.freeSpace();
      if (Number.isSafeInteger(available) && (available as number) >= 0) return available as number;
      console.warn('[transfer-io] storage_query_invalid', { available });
    } catch (error) {
      console.warn('[transfer-io] storage_query_failed', { error: String(error) });
    }
  }

  function removeTransferTemp(file: string): void {
    try {
      files.remove(file);
    } catch (error) {
      logFailure('[transfer-io] 清理临时文件失败:')(error);
    }
  }

  /** Creates and opens a file. If that fails, the file is deleted. */
  function openNew(file: string): FileHandle {
    try {
      return files.open(file, 'write');
    } catch (error) {
      removeTransferTemp(file);
      throw error;
    }
  }

  return {
    availableTransferBytes,
    removeTransferTemp,

    assertTransferSpace(requiredBytes: number, stage: string): StorageSnapshot {
      const availableBytes = availableTransferBytes();
      const storage = { stage, requiredBytes, availableBytes };
      if (availableBytes !== undefined && availableBytes < requiredBytes) {
        throw new TransferStorageError('ERR_MEDIA_STORAGE_FULL', storage);
      }
      return storage;
    },

    assertTransferFile(file: string, expectedBytes: number, stage: string, message: string): void {
      const info = files.info(file);
      if (!info) throw missing(stage, expectedBytes);
      if (info.size !== expectedBytes) throw new ServiceError('ERR_VIDEO_SIZE', message);
    },

    /** Opens the source of an upload. If that fails, a temporary copy is opened instead. */
    async openTransferInput(uri: string) {
      try {
        const handle = files.open(uri, 'read');
        return { handle, dispose: () => handle.close() };
      } catch (error) {
        logFailure('[transfer-io] 直接打开失败，复制到缓存后读取:')(error);
      }
      const copy = newFile('source');
      try {
        await files.copy(uri, copy);
        const handle = files.open(copy, 'read');
        const dispose = () => {
          try {
            handle.close();
          } finally {
            removeTransferTemp(copy);
          }
        };
        return { handle, dispose };
      } catch (error) {
        removeTransferTemp(copy);
        throw error;
      }
    },

    /** Writes the bytes to a temporary file, because uploads need a file. */
    async stageTransferBytes(bytes: Uint8Array): Promise<string> {
      const file = newFile('bin');
      try {
        await files.writeAsync(file, bytes);
        return file;
      } catch (error) {
        removeTransferTemp(file);
        throw error;
      }
    },

    async readTransferBytes(file: string, length: number): Promise<Uint8Array> {
      const info = files.info(file);
      if (!info) throw missing('read_cipher_chunk', length);
      if (info.size !== length) {
        throw new ServiceError('ERR_VIDEO_SIZE', 'video file read is incomplete');
      }
      const bytes = await files.readAsync(file);
      if (bytes.length === length) return bytes;
      throw new ServiceError('ERR_VIDEO_SIZE', 'video 文件读取不完整');
    },

    /** Creates the file to which the decrypted chunks are appended. */
    createTransferOutput(workspace: Pick<TransferWorkspace, 'file'>) {
      const file = workspace.file('part');
      return { file, handle: openNew(file) };
    },
  };
}

const missing = (stage: string, expectedBytes: number) =>
  new TransferStorageError('ERR_VIDEO_TEMP_MISSING', {
    stage,
    requiredBytes: expectedBytes + TRANSFER_STORAGE_RESERVE_BYTES,
  });

export const transferIo = createTransferIo(fileSystem);
