import { fileSystem } from '@/platform/storage/file-system';
import type { ServiceError } from '@/services/http/service-error';

/** Ends the names of files that are still being written. */
export const UNFINISHED = '.partial';

let count = 0;

/** Whether the file is there, whole, and can be opened. */
export function isReadable(uri: string, size: number): boolean {
  if (!isComplete(uri, size)) return false;
  fileSystem.open(uri, 'read').close();
  return true;
}

export function isComplete(uri: string, size: number): boolean {
  const info = fileSystem.info(uri);
  return !!info && !info.isDirectory && info.size === size;
}

interface Placing {
  /** Where the file belongs. */
  target: string;
  size: number;
  fill(staging: string): unknown;
  /** For a staged file that isn't whole, and for one that can't be read in its place. */
  unfinished(): ServiceError;
  unreadable(): ServiceError;
  onCleanupFailure(error: unknown): void;
}

/**
 * Nobody ever sees half a file: it is filled beside its place, checked, and moved there. When another
 * writer was faster, its file stays. Gives the target.
 */
export async function placeFile(placing: Placing): Promise<string> {
  const { target, size, fill, unfinished, unreadable, onCleanupFailure } = placing;
  const staging = `${target}.${count++}${UNFINISHED}`;
  try {
    fileSystem.makeFolder(target.slice(0, target.lastIndexOf('/') + 1));
    await fill(staging);
    if (!isReadable(staging, size)) throw unfinished();
    if (isReadable(target, size)) return target;
    fileSystem.move(staging, target);
    if (isReadable(target, size)) return target;
    fileSystem.remove(target);
    throw unreadable();
  } finally {
    try {
      fileSystem.remove(staging);
    } catch (error) {
      onCleanupFailure(error);
    }
  }
}
