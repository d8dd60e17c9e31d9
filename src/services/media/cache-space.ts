import { fileSystem } from '@/platform/storage/file-system';
import { cachedCopy } from './media-folders';

/** The space that should stay free for new messages and for files that the user opens next. */
const SPARE_BYTES = 1024 ** 3;

/** Caches whose files can be downloaded again, the largest cache first. */
const REFETCHED = ['received-video-v1', 'files-v1', 'images-v1', 'voice-notes-v1'] as const;

/**
 * If less than `SPARE_BYTES` is free, deletes downloaded files until that much is free, or until
 * the free space is as large as all remaining downloaded files together. Videos go first, and in
 * each cache the oldest files. Browsers never empty these caches by themselves, and can't store
 * messages once the disk is full.
 */
export function leaveSpace(): void {
  let free = fileSystem.freeSpace() ?? SPARE_BYTES;
  if (fileSystem.emptiesCache || free >= SPARE_BYTES) return;
  const copies = REFETCHED.flatMap((cache) => copiesIn(cachedCopy(cache, '')));
  let taken = copies.reduce((sum, { size }) => sum + size, 0);
  for (const { uri, size } of copies) {
    if (free >= Math.min(SPARE_BYTES, taken)) return;
    fileSystem.remove(uri);
    free += size;
    taken -= size;
  }
}

/** The files in a cache, of all identities, oldest first. */
const copiesIn = (cache: string) =>
  filesIn(cache)
    .flatMap(({ uri }) => filesIn(`${uri}/`))
    .sort((a, b) => a.modifiedAt - b.modifiedAt);

const filesIn = (folder: string) =>
  (fileSystem.info(folder)?.isDirectory ? fileSystem.list(folder) : []).map((name) => {
    const uri = folder + encodeURIComponent(name);
    const info = fileSystem.info(uri);
    // Each document lies in a folder of its own, and folders have no size.
    const file = info?.isDirectory ? fileSystem.info(`${uri}/content.bin`) : info;
    return { uri, size: file?.size ?? 0, modifiedAt: file?.modifiedAt ?? 0 };
  });
