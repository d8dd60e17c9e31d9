import { fromBase64, toBase64 } from '@/platform/base64';
import { type FileHandle, type FileSystem, fileSystem } from '@/platform/storage/file-system';
import { FILE_TRANSFER_MAX_BYTES } from '@/services/chat/codecs/media-limits';
import {
  OFFICE_BRIDGE_CHUNK_BYTES,
  type OfficeContainer,
  type OfficeFormat,
  type OfficeKind,
  officeContainer,
  officeError,
} from './office-format';
import { createPreviewFolders } from './preview-folders';
import { warnPreview } from './preview-warning';

export type OfficePreviewFiles = ReturnType<typeof createOfficePreviewFiles>;

const unlockedFolders = createPreviewFolders('office-preview-v1');

/**
 * Reads the received document in pieces. If it has a password, also writes an unencrypted copy,
 * which is deleted when the preview closes.
 */
export function createOfficePreviewFiles({
  files = fileSystem as Pick<FileSystem, 'info' | 'open' | 'freeSpace'>,
  folders = unlockedFolders,
} = {}) {
  let active = true;
  let input: FileHandle | undefined;
  let output: FileHandle | undefined;
  let copy: { folder: string; uri: string; bytes: number } | undefined;
  let disposal: Promise<void> | undefined;
  const running = new Set<Promise<unknown>>();

  /**
   * Runs an operation. After the preview has closed, new operations fail, and running ones fail
   * when they end.
   */
  async function whileActive<T>(operation: () => T | Promise<T>): Promise<T> {
    const check = () => {
      if (!active) throw officeError('ERR_CANCELLED');
    };
    check();
    const run = Promise.resolve().then(() => {
      check();
      return operation();
    });
    running.add(run);
    try {
      return await run;
    } finally {
      running.delete(run);
      check();
    }
  }

  function close(): void {
    input?.close();
    input = undefined;
  }

  async function freeAll(): Promise<void> {
    await Promise.allSettled([...running]);
    for (const handle of [input, output]) {
      try {
        handle?.close();
      } catch (error) {
        warnPreview('Office handle release failed', 'OFFICE_CLOSE')(error);
      }
    }
    if (copy) folders.remove(copy.folder);
  }

  return {
    prepare: (
      uri: string,
      kind: OfficeKind,
    ): Promise<{ bytes: number; container: OfficeContainer }> =>
      whileActive(async () => {
        // Deletes unencrypted copies of documents that are left if the app was killed. This must
        // not wait until the next copy is written, because the copies show what a password
        // protects.
        folders.sweep();
        const found = files.info(uri);
        if (!found || found.isDirectory || found.size < 8) throw officeError('ERR_OFFICE_FORMAT');
        if (found.size > FILE_TRANSFER_MAX_BYTES) throw officeError('ERR_OFFICE_SIZE');
        input = files.open(uri, 'read');
        const container = officeContainer(await input.readAsync(8), kind);
        input.offset = 0;
        if (container === 'zip') close();
        return { bytes: found.size, container };
      }),

    /** Reads the piece of the document that begins at `offset`, as base64. */
    readChunk: (offset: number): Promise<string> =>
      whileActive(async () => {
        if (!input || offset !== input.offset || offset >= input.size)
          throw officeError('ERR_OFFICE_BRIDGE');
        const length = Math.min(OFFICE_BRIDGE_CHUNK_BYTES, input.size - offset);
        const bytes = await input.readAsync(length);
        if (bytes.length < length) throw officeError('ERR_OFFICE_READ');
        return toBase64(bytes);
      }),

    releaseInput: (): Promise<void> => whileActive(close),

    /** Creates the file for the unencrypted copy of a document that has a password. */
    beginOutput: (bytes: number, format: OfficeFormat, kind: OfficeKind): Promise<void> =>
      whileActive(() => {
        if (copy || !Number.isSafeInteger(bytes) || bytes <= 0 || bytes > FILE_TRANSFER_MAX_BYTES)
          throw officeError('ERR_OFFICE_SIZE');
        close();
        if ((files.freeSpace() ?? Infinity) < bytes) throw officeError('ENOSPC');
        const folder = folders.make();
        copy = { folder, uri: `${folder}document.${extensionOf(format, kind)}`, bytes };
        output = files.open(copy.uri, 'write');
      }),

    writeChunk: (offset: number, base64: string): Promise<void> =>
      whileActive(async () => {
        const length = Math.min(OFFICE_BRIDGE_CHUNK_BYTES, (copy?.bytes ?? 0) - offset);
        if (!output || offset !== output.offset || length <= 0)
          throw officeError('ERR_OFFICE_BRIDGE');
        await output.writeAsync(chunkBytes(base64, length));
      }),

    /**
     * Closes the document's unencrypted copy once all of it is written, and returns its address.
     */
    complete: (): Promise<string> =>
      whileActive(() => {
        if (!copy || output?.offset !== copy.bytes) throw officeError('ERR_OFFICE_WRITE');
        output.close();
        output = undefined;
        if (files.info(copy.uri)?.size !== copy.bytes) throw officeError('ERR_OFFICE_WRITE');
        return copy.uri;
      }),

    /** Resolves once the unencrypted copy is deleted. */
    dispose(): Promise<void> {
      active = false;
      disposal ??= freeAll();
      return disposal;
    },
  };
}

/** Decodes a piece that the Office engine has sent. Throws unless it has exactly `length` bytes. */
function chunkBytes(base64: string, length: number): Uint8Array {
  const isWhole = base64.length === 4 * Math.ceil(length / 3) && BASE64.test(base64);
  const bytes = isWhole ? fromBase64(base64) : undefined;
  if (bytes?.length !== length) throw officeError('ERR_OFFICE_BRIDGE');
  return bytes;
}

const BASE64 = /^[A-Za-z0-9+/]+={0,2}$/;

function extensionOf(format: OfficeFormat, kind: OfficeKind): string {
  if (format !== 'ooxml') return format;
  return kind === 'sheet' ? 'xlsx' : kind;
}
