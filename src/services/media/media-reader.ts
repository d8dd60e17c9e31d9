import { fileSystem } from '@/platform/storage/file-system';

/** Returns the address if there is a file that isn't empty, and null otherwise. */
export function readableImageUri(uri: string): string | null {
  const info = fileSystem.info(uri);
  return info && !info.isDirectory && info.size > 0 ? uri : null;
}
