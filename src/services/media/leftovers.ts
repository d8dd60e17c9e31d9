import { logFailure } from '@/lib/errors';
import { fileSystem } from '@/platform/storage/file-system';
import { leaveSpace } from './cache-space';
import { OWN_COPY_FOLDERS } from './local-video';
import { CHOSEN_FOLDERS, cachedCopy } from './media-folders';
import { UNFINISHED } from './place-file';

/**
 * How the names of temporary files begin: those of uploads and downloads, and video covers that
 * former versions of the app have made.
 */
const TEMPORARY = /^(mup|mdl|mvideo|image-download|cover)-/;

/**
 * How long the copy of a shared file is kept, because the other app may read it some time after it
 * was shared.
 */
const SHARED_FOR_MS = 24 * 60 * 60 * 1000;

/**
 * Files that were chosen or recorded before the app was started can be deleted, because messages
 * are sent from the app's own copies. Only if the disk was too full for a copy, the message can't
 * be sent again.
 */
const startedAt = Date.now();

let isDone = false;

/**
 * Deletes temporary files that remained when the app was killed. Runs once per start, before new
 * ones are made. Not every system empties the cache folder.
 */
export function removeLeftovers(): void {
  if (isDone) return;
  isDone = true;
  try {
    const { cacheFolder, documentFolder } = fileSystem;
    for (const name of namesIn(cacheFolder)) {
      if (TEMPORARY.test(name)) fileSystem.remove(cacheFolder + name);
    }
    for (const owner of foldersIn(cachedCopy('file-shares-v1', ''))) {
      for (const copy of foldersIn(owner)) removeOlder(copy, SHARED_FOR_MS);
    }
    for (const folder of CHOSEN_FOLDERS.map((name) => `${cacheFolder}${name}/`)) {
      for (const name of namesIn(folder)) {
        removeOlder(folder + encodeURIComponent(name), Date.now() - startedAt);
      }
    }
    // This loop and the next delete unfinished copies of media that were to be sent, because no
    // message refers to them.
    for (const owner of foldersIn(documentFolder + OWN_COPY_FOLDERS.video)) {
      for (const name of namesIn(owner)) {
        if (name.endsWith(UNFINISHED)) fileSystem.remove(owner + encodeURIComponent(name));
      }
    }
    for (const owner of foldersIn(documentFolder + OWN_COPY_FOLDERS.media)) {
      for (const message of foldersIn(owner)) {
        if (namesIn(message).some((name) => name.endsWith(UNFINISHED))) fileSystem.remove(message);
      }
    }
    leaveSpace();
  } catch (error) {
    logFailure('[media] 清理上次遗留的文件失败:')(error);
  }
}

function removeOlder(uri: string, ageMs: number): void {
  const { modifiedAt = 0 } = fileSystem.info(uri) ?? {};
  if (modifiedAt < Date.now() - ageMs) fileSystem.remove(uri);
}

const namesIn = (folder: string): string[] =>
  fileSystem.info(folder)?.isDirectory ? fileSystem.list(folder) : [];

const foldersIn = (folder: string): string[] =>
  namesIn(folder).map((name) => `${folder}${encodeURIComponent(name)}/`);
