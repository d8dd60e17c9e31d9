import { CodedError, hasCode } from '@/lib/errors';
import type { ZipEntry } from '@/platform/storage/zip';

/** Limit for the unpacked size of all files in an archive together. */
export const ZIP_PREVIEW_MAX_BYTES = 100 * 1024 * 1024;

const TOO_LARGE = 'ERR_SIZE_LIMIT';

/** One row in the list of a folder. */
export interface ZipFolderItem {
  /** The path of a folder ends in "/". */
  path: string;
  name: string;
  isDirectory: boolean;
  /** Size in bytes, or 0 for a folder. */
  size: number;
  /** Number of files and folders directly inside a folder. */
  childCount: number;
}

/**
 * Throws if the archive's content could fill the phone. Must be called before anything is unpacked.
 */
export function assertZipPreviewSize(entries: ZipEntry[]): void {
  let left = ZIP_PREVIEW_MAX_BYTES;
  for (const { size, isDirectory } of entries) {
    if (isDirectory) continue;
    if (!Number.isSafeInteger(size) || size < 0) throw new CodedError('ERR_INVALID_ZIP_SIZE');
    if (size > left) throw new CodedError(TOO_LARGE, 'Archive contents exceed the preview limit');
    left -= size;
  }
}

export const isZipPreviewLimitError = (error: unknown): boolean => hasCode(error, TOO_LARGE);

/** Whether a path stays inside the folder into which the archive is unpacked. */
export const isSafeZipPath = (path: string): boolean =>
  path !== '' && !path.includes('\0') && !/\\|^\/|^[a-z]:|\/\/|(?:^|\/)\.{1,2}(?:\/|$)/i.test(path);

export const zipFileCount = (entries: ZipEntry[]): number =>
  entries.filter(({ path, isDirectory }) => !isDirectory && isSafeZipPath(path)).length;

/**
 * The files and folders directly inside a folder. `folder` is "" for the archive's top folder,
 * otherwise a path that ends in "/".
 */
export function zipFolderItems(entries: ZipEntry[], folder = ''): ZipFolderItem[] {
  const items = new Map<string, ZipFolderItem>();
  const children = new Set<string>();
  for (const { path, size, isDirectory } of entries) {
    if (!path.startsWith(folder) || path === folder || !isSafeZipPath(path)) continue;
    const end = path.indexOf('/', folder.length);
    // Some archives don't list a folder, but only the files in it.
    const isFolder = isDirectory || end >= 0;
    const name = path.slice(folder.length, end < 0 ? undefined : end);
    const row = isFolder ? `${folder}${name}/` : path;
    const item = items.get(row) ?? {
      ...{ path: row, name, isDirectory: isFolder, childCount: 0 },
      size: isFolder ? 0 : size,
    };
    items.set(row, item);
    if (end < 0) continue;
    const childEnd = path.indexOf('/', end + 1);
    const child = childEnd < 0 ? path : path.slice(0, childEnd);
    if (child === row || children.has(child)) continue;
    children.add(child);
    item.childCount += 1;
  }

  const { compare } = new Intl.Collator();
  return [...items.values()].sort(
    (a, b) => Number(b.isDirectory) - Number(a.isDirectory) || compare(a.name, b.name),
  );
}
