import { bodyOf, canonicalDid, type Did } from '@/lib/did';
import { messageOf } from '@/lib/errors';
import { fileSystem } from '@/platform/storage/file-system';
import type { FrameMediaRef } from '@/services/chat/codecs/media-items';
import { ServiceError } from '@/services/http/service-error';
import { type FileReference, fileCacheKey, fileSourceSize } from './cache-keys';
import { fileSaveName } from './file-save-name';
import { cachedCopy } from './media-folders';
import { isReadable, placeFile } from './place-file';
import { assertTransferActive } from './transfer/transfer-cancellation';

// This module stores decrypted files, received and sent, and the copies that are shared with other
// apps. Former versions of the app cut the files' names to `LEGACY_NAME_LENGTH`.

const LEGACY_NAME_LENGTH = 80;

const folderOf = (owner: Did, file: FileReference): string =>
  cachedCopy('files-v1', `${fileCacheKey(owner, file)}/`);

const entryOf = (owner: Did, file: FileReference): string => `${folderOf(owner, file)}content.bin`;

/** Whether the file is there and has exactly this size. */
export function readableFile(uri: string, size: number): boolean {
  try {
    return isReadable(uri, size);
  } catch (error) {
    warn('unreadable', Object(error).code, error);
    return false;
  }
}

export function readCachedFile(owner: Did, file: FileReference): string | null {
  const entry = entryOf(owner, file);
  return readableFile(entry, fileSourceSize(file)) ? entry : null;
}

export const removeCachedFile = (owner: Did, file: FileReference): void =>
  fileSystem.remove(folderOf(owner, file));

/** Finds a file that a former version of the app stored. */
export function legacyFile({ sha256, size }: FrameMediaRef, name: string): string | null {
  if (!/^[0-9a-f]{64}$/i.test(sha256)) return null;
  try {
    const legacyName = name.replace(/[/\\]/g, '_').slice(0, LEGACY_NAME_LENGTH);
    const folder = `${fileSystem.cacheFolder}mfile-${sha256.slice(0, 16)}/`;
    const uri = folder + encodeURIComponent(legacyName);
    return readableFile(uri, size) ? uri : null;
  } catch (error) {
    // Shortening the file's name as former versions did has cut an emoji in half, and half an emoji
    // can't be encoded.
    warn('legacy_name_invalid', 'FILE_LEGACY_NAME', error);
    return null;
  }
}

/**
 * Stores a file in the cache. `source` is a file or its content. With `consume`, the file is moved
 * instead of copied.
 */
export async function storeFile(
  owner: Did,
  file: FileReference,
  source: string | Uint8Array,
  { signal, consume = false }: { signal?: AbortSignal; consume?: boolean } = {},
): Promise<string> {
  assertTransferActive(signal);
  const size = fileSourceSize(file);
  const target = entryOf(owner, file);
  if (readableFile(target, size)) return target;

  return placeFile({
    target,
    size,
    async fill(staging) {
      if (typeof source !== 'string') {
        if (source.length === size) return fileSystem.writeAsync(staging, source);
        throw new ServiceError('ERR_FILE_SIZE', 'File size does not match reference');
      }
      if (consume) return fileSystem.move(source, staging);
      await fileSystem.copy(source, staging);
      assertTransferActive(signal);
    },
    unfinished: () => new ServiceError('ERR_FILE_CACHE', 'File cache staging is incomplete'),
    unreadable: () => new ServiceError('ERR_FILE_CACHE', 'File cache is incomplete'),
    onCleanupFailure: (error) => warn('cleanup_failed', 'FILE_CLEANUP', error),
  });
}

/** Makes a copy for another app, in a folder of its own so that it can have the original name. */
export async function prepareFileShare(
  owner: Did,
  file: FileReference,
  source: string,
  name: string,
  fallbackName: string,
): Promise<string> {
  const size = fileSourceSize(file);
  if (!readableFile(source, size)) {
    const message = 'File sharing source is missing or incomplete';
    throw new ServiceError('ERR_FILE_LOCAL_MISSING', message);
  }
  const own = bodyOf(canonicalDid(owner));
  const folder = cachedCopy('file-shares-v1', `${own}/${crypto.randomUUID()}/`);
  try {
    fileSystem.makeFolder(folder);
    const copy = folder + encodeURIComponent(fileSaveName(name, fallbackName));
    await fileSystem.copy(source, copy);
    if (readableFile(copy, size)) return copy;
    throw new ServiceError('ERR_FILE_SHARE_COPY', 'File sharing copy is incomplete');
  } catch (error) {
    fileSystem.remove(folder);
    throw error;
  }
}

const warn = (event: string, code: unknown, error: unknown): void =>
  console.warn(`[file-storage] ${event}`, { code, message: messageOf(error) });
