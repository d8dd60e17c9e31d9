import { type FileSystem, fileSystem } from '@/platform/storage/file-system';
import { warnPreview } from './preview-warning';

const UUID = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i;

/**
 * Folders in the cache for what previews write, each for one of them. Those of an app that was
 * killed meanwhile are removed when the next one is made.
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

  /** Removes what killed apps left. Never fails. */
  function sweep(): void {
    try {
      removeAbandoned();
    } catch (error) {
      logCleanup(error);
    }
  }

  return {
    sweep,

    /** Gives its address, which ends in "/". */
    make(): string {
      const folder = `${root}${crypto.randomUUID()}/`;
      inUse.add(folder);
      sweep();
      files.makeFolder(folder);
      return folder;
    },

    /** With all it holds. What can't be removed now goes with the next sweep. */
    remove(folder: string): void {
      inUse.delete(folder);
      files.remove(folder);
    },
  };
}

const logCleanup = warnPreview('file-preview cleanup failed', 'PREVIEW_FOLDERS');
