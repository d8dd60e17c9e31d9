import { fileSystem } from '@/platform/storage/file-system';

/** The address itself when there is something to read, for what is shown from where it was picked. */
export function readableImageUri(uri: string): string | null {
  const info = fileSystem.info(uri);
  return info && !info.isDirectory && info.size > 0 ? uri : null;
}
