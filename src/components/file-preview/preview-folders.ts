import { type FileSystem, fileSystem } from '@/platform/storage/file-system';
import { warnPreview } from './preview-warning';

const UUID = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i;

/**
 * Creates a cache folder for each preview that writes files. Folders that are left if the app was
 * killed are removed when the next one is created.
 */
export function createPreviewFolders(room: string, files: FileSystem = fileSystem) {
  const root = `${files.cacheFolder}${room}/`;
  const inUse = new Set<string>();

  function removeAbandoned(): void {
    if (!files.info(root)?.isDirectory) return;
    for (const name of files.list(root)) {
      const folder = `${root}${name}/`;
      if (!UUID.test(name) || inUse.has(folder)) continue;
      try {
        if (files.info(root + name)?.isDirectory) files.remove(folder);
      } catch (error) {
        logCleanup(error);
      }
    }
  }

  /** Removes folders that are left if the app was killed. Never throws. */
  function sweep(): void {
    try {
      removeAbandoned();
    } catch (error) {
      logCleanup(error);
    }
  }

  return {
    sweep,

    /** Returns the address of a new folder, which ends in "/". */
    make(): string {
      const folder = `${root}${crypto.randomUUID()}/`;
      inUse.add(folder);
      sweep();
      files.makeFolder(folder);
      return folder;
    },

    /**
     * Removes a folder with its content. If that fails, the next call of `make` or `sweep` tries
     * again.
     */
    remove(folder: string): void {
      inUse.delete(folder);
      files.remove(folder);
    },
  };
}

const logCleanup = warnPreview('file-preview cleanup failed', 'PREVIEW_FOLDERS');
