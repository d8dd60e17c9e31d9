import { serverTimeNow } from '@/core/server-clock';
import type { Did } from '@/lib/did';
import { fileSystem } from '@/platform/storage/file-system';

export type TransferWorkspace = ReturnType<ReturnType<typeof createTransferWorkspaces>>;

/**
 * Gives each download its own folder, and deletes the folders of downloads that were interrupted
 * when the app was killed.
 */
export function createTransferWorkspaces(files: typeof fileSystem) {
  let count = 0;
  let isClean = false;

  function removeStale(root: string): void {
    for (const owner of files.list(root)) {
      const folder = `${root}${encodeURIComponent(owner)}/`;
      if (!files.info(folder)?.isDirectory) continue;
      for (const name of files.list(folder)) {
        const job = `${folder}${encodeURIComponent(name)}/`;
        if (name.startsWith('job-') && files.info(job)?.isDirectory) files.remove(job);
      }
    }
  }

  return function createTransferWorkspace(owner: Did) {
    const root = `${files.documentFolder}video-transfer-v1/`;
    files.makeFolder(root);
    if (!isClean) {
      isClean = true;
      tryTo(() => removeStale(root), '[transfer-workspace] stale_cleanup_failed');
    }
    const folder = `${root}${encodeURIComponent(owner)}/job-${serverTimeNow()}-${count++}/`;
    files.makeFolder(folder);

    const named: string[] = [];
    const present = () => named.filter((file) => files.info(file));

    return {
      /** Returns an unused path. The caller creates the file. */
      file(extension: 'part' | 'bin'): string {
        const file = `${folder}${named.length}.${extension}`;
        named.push(file);
        return file;
      },

      bytesOnDisk: (): number =>
        present().reduce((sum, file) => sum + (files.info(file)?.size ?? 0), 0),

      /** Deletes the download's folder. If it contains `keep`, only the other files are deleted. */
      dispose(keep?: string): void {
        tryTo(() => {
          const isKept = !!keep?.startsWith(folder) && !!files.info(keep);
          if (!isKept) return files.remove(folder);
          for (const file of present()) if (file !== keep) files.remove(file);
        }, '[transfer-workspace] cleanup_failed');
      },
    };
  };
}

function tryTo(task: () => void, warning: string): void {
  try {
    task();
  } catch (error) {
    console.warn(warning, { error });
  }
}

export const createTransferWorkspace = createTransferWorkspaces(fileSystem);
