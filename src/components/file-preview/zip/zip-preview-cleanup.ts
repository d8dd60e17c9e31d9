import { createPreviewFolders } from '@/components/file-preview/preview-folders';
import { warnPreview } from '@/components/file-preview/preview-warning';
import { fileSystem } from '@/platform/storage/file-system';

/** Folders for unpacked files. */
export const zipFolders = createPreviewFolders('zip-preview-v1');

/** Paths of received files, in this version of the app and in earlier ones. */
const RECEIVED =
  /^(?:files-v1\/[0-9a-f]+\/[0-9a-f]{64}\/content\.bin|mfile-[0-9a-f]{16}\/(?!.*%(?:2f|5c|00))[^/?#]+)$/i;

/**
 * Removes unpacked files: those that stayed behind when the app was killed, and those that earlier
 * versions wrote beside the archive.
 */
export function cleanupZipPreviewCache(
  archive: string,
  folders = zipFolders,
  files = fileSystem,
): void {
  folders.sweep();
  const { cacheFolder } = files;
  if (!archive.startsWith(cacheFolder) || !RECEIVED.test(archive.slice(cacheFolder.length))) return;
  try {
    const beside = `${archive}.contents`;
    if (files.info(beside)?.isDirectory) files.remove(`${beside}/`);
  } catch (error) {
    warnPreview('file-preview cache cleanup failed', 'ZIP_LEGACY_CLEANUP')(error);
  }
}
