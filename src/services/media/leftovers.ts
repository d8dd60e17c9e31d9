import { logFailure } from '@/lib/errors';
import { fileSystem } from '@/platform/storage/file-system';
import { leaveSpace } from './cache-space';
import { OWN_COPY_FOLDERS } from './local-video';
import { CHOSEN_FOLDERS, cachedCopy } from './media-folders';
import { UNFINISHED } from './place-file';

/** Sealed bytes on their way to the media store or from there, and covers of earlier versions. */
const TEMPORARY = /^(mup|mdl|mvideo|image-download|cover)-/;

/** An app with which a file was shared may read it a while later. */
const SHARED_FOR_MS = 24 * 60 * 60 * 1000;

/** What was chosen or recorded before has been copied by all who need it. */
const startedAt = Date.now();

let isDone = false;

/**
 * Clears away what the app left when it was killed, once, before it makes anything like it again.
 * Not every system empties the cache folder.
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
    // No message knows of a copy that wasn't finished, nor of the others of its album.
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
