import { fileSystem } from '@/platform/storage/file-system';
import type { ServiceError } from '@/services/http/service-error';

/** The ending of files that are still being written. */
export const UNFINISHED = '.partial';

let count = 0;

/** Whether the file exists and has exactly this size. Throws if it does but can't be opened. */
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
  target: string;
  size: number;
  fill(staging: string): unknown;
  /**
   * `unfinished` gives the error if the written file is incomplete, `unreadable` if it is missing
   * or incomplete after it was moved.
   */
  unfinished(): ServiceError;
  unreadable(): ServiceError;
  onCleanupFailure(error: unknown): void;
}

/**
 * Writes a file so that an incomplete one is never visible: it is written under another name,
 * checked, and then moved. If another writer was faster, that writer's file stays. Returns the
 * final path.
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
