import { createPreviewFolders } from '@/components/file-preview/preview-folders';
import { warnPreview } from '@/components/file-preview/preview-warning';
import { fileSystem } from '@/platform/storage/file-system';

/** For the files that are unpacked. */
export const zipFolders = createPreviewFolders('zip-preview-v1');

/** Where received files lie, now and in earlier versions of the app. */
const RECEIVED =
  /^(?:files-v1\/[0-9a-f]+\/[0-9a-f]{64}\/content\.bin|mfile-[0-9a-f]{16}\/(?!.*%(?:2f|5c|00))[^/?#]+)$/i;

/** Removes what killed apps left, and what earlier versions unpacked beside the archive. */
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
