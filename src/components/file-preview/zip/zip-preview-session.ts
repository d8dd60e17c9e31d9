import { warnPreview } from '@/components/file-preview/preview-warning';
import { CodedError } from '@/lib/errors';
import { createQueue } from '@/lib/queue';
import { fileSystem } from '@/platform/storage/file-system';
import { loadZipModule, type ZipEntry } from '@/platform/storage/zip';
import { cleanupZipPreviewCache, zipFolders } from './zip-preview-cleanup';
import {
  assertZipPreviewSize,
  isSafeZipPath,
  ZIP_PREVIEW_MAX_BYTES,
  type ZipFolderItem,
} from './zip-preview-rules';

export const ZIP_UNSUPPORTED_ENCRYPTION = 'ERR_UNSUPPORTED_ENCRYPTION';

export type ZipPreviewSession = ReturnType<typeof createZipPreviewSession>;

/**
 * A single queue for the whole app: work on an archive waits until that on the previous one has
 * ended.
 */
const inTurn = createQueue();

/**
 * Reads one archive for the preview. Only one unpacked file exists at a time: it is deleted when
 * another one is requested or the session ends.
 */
export function createZipPreviewSession(
  archive: string,
  { loadZip = loadZipModule, files = fileSystem, folders = zipFolders } = {},
) {
  let isClosed = false;
  let isBusy = false;
  let last: Promise<unknown> = Promise.resolve();
  let folder: string | undefined;
  let disposal: Promise<void> | undefined;

  function assertOpen(): void {
    if (isClosed) throw new CodedError('ERR_CANCELLED', 'ZIP preview closed');
  }

  function operation<T>(work: () => Promise<T>): Promise<T> {
    const result = inTurn(async () => {
      assertOpen();
      isBusy = true;
      try {
        const value = await work();
        assertOpen();
        return value;
      } finally {
        isBusy = false;
      }
    });
    last = result.catch(() => {});
    return result;
  }

  async function openZip() {
    const zip = await loadZip();
    assertOpen();
    return zip;
  }

  function removeFolder(): void {
    if (folder) folders.remove(folder);
    folder = undefined;
  }

  async function unpack(item: ZipFolderItem, password?: string): Promise<string> {
    const zip = await openZip();
    removeFolder();
    const target = folders.make();
    folder = target;
    try {
      const secret = password === undefined ? [] : ([password] as const);
      await zip.unzipLimited(archive, target, item.path, ZIP_PREVIEW_MAX_BYTES, ...secret);
      const file = target + item.path.split('/').map(encodeURIComponent).join('/');
      const info = files.info(file);
      if (!info || info.isDirectory || info.size !== item.size)
        throw new CodedError('ERR_ZIP_ENTRY_SIZE_MISMATCH');
      return file;
    } catch (error) {
      try {
        removeFolder();
      } catch (failure) {
        warnPreview('file-preview temporary cleanup failed', 'ZIP_CLEANUP')(failure);
      }
      throw error;
    }
  }

  /** Ends the session for good. Running and waiting operations fail with "ERR_CANCELLED". */
  async function cancel(): Promise<void> {
    isClosed = true;
    if (!isBusy) return;
    try {
      const zip = await loadZip();
      if (isBusy) await zip.cancel();
    } catch (error) {
      warnPreview('file-preview cancellation failed', 'ZIP_CANCEL')(error);
    }
  }

  async function close(): Promise<void> {
    await cancel();
    await last;
    removeFolder();
  }

  return {
    list: (): Promise<ZipEntry[]> =>
      operation(async () => {
        const zip = await openZip();
        cleanupZipPreviewCache(archive);
        return zip.listContents(archive);
      }),

    /** Throws "ERR_WRONG_PASSWORD" if the password is wrong. */
    verifyPassword: (password: string, entries: ZipEntry[]): Promise<void> =>
      operation(async () => {
        assertZipPreviewSize(entries);
        const zip = await openZip();
        await zip.verifyPasswordLimited(archive, password, ZIP_PREVIEW_MAX_BYTES);
      }),

    /** Returns the address of the unpacked file. */
    extract: (item: ZipFolderItem, entries: ZipEntry[], password?: string): Promise<string> =>
      operation(async () => {
        assertZipPreviewSize(entries);
        if (item.isDirectory || !isSafeZipPath(item.path))
          throw new CodedError('ERR_UNSAFE_ZIP_PATH');
        return unpack(item, password);
      }),

    cancel,

    /** Resolves once all unpacked files are deleted. */
    dispose(): Promise<void> {
      disposal ??= close();
      return disposal;
    },
  };
}
