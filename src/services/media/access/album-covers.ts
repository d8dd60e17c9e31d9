import { bytesToHex } from '@noble/hashes/utils.js';
import { logFailure } from '@/lib/errors';
import { primitives } from '@/platform/primitives';
import { type FileInfo, fileSystem } from '@/platform/storage/file-system';
import { type CoverOptions, extractWithRetry, shareCoverTask } from '@/services/media/video-covers';
import { utf8 } from '@/services/store/bytes';

// This module makes covers for the videos in the phone's library. They are kept on disk, and the
// oldest are deleted once there are many.

export const ALBUM_COVER_MAX_FILES = 500;
export const ALBUM_COVER_MAX_BYTES = 30 * 1024 * 1024;

/**
 * With fewer covers than this, none is deleted, so the size of their folder isn't even calculated.
 */
const FEW_FILES = 50;
const KEPT_SHARE = 4 / 5;

const coverFolder = () => `${fileSystem.cacheFolder}album-video-covers-v1/`;

interface AlbumCoverPorts {
  extractWithRetry: typeof extractWithRetry;
  shareCoverTask: typeof shareCoverTask;
}

export function createAlbumCovers(covers: AlbumCoverPorts) {
  let isPruned = false;

  return {
    async resolveAlbumVideoCover(
      uri: string,
      modificationTime?: number,
      { attempts = 1, signal }: CoverOptions = {},
    ): Promise<string> {
      const video = fileSystem.info(uri);
      if (!video || video.isDirectory) throw new Error('ERR_VIDEO_LOCAL_MISSING');
      const name = albumCoverName(uri, modificationTime, video.size);
      const cover = coverFolder() + name;
      if (fileSystem.info(cover)?.size) return cover;

      return covers.shareCoverTask(
        `album:${name}`,
        async (taskSignal) => {
          const made = await covers.extractWithRetry(uri, Math.max(1, attempts), taskSignal);
          return publish(made, cover);
        },
        signal,
      );
    },

    /**
     * Deletes the oldest covers of the phone's videos if there are too many. Once per start of the
     * app is enough, because their folder grows slowly.
     */
    pruneAlbumCovers(): void {
      if (isPruned) return;
      isPruned = true;
      try {
        prune();
      } catch (error) {
        logFailure('[album-cover] prune_failed')(error);
      }
    },
  };
}

/**
 * The name of a cover's file. It depends on the time of the last change, so that an edited video
 * gets a new cover.
 */
export function albumCoverName(uri: string, modificationTime?: number, size?: number): string {
  const facts = JSON.stringify([uri, modificationTime ?? null, size ?? null]);
  return `${bytesToHex(primitives.sha256(utf8(facts)))}.jpg`;
}

function publish(made: string, cover: string): string {
  try {
    fileSystem.makeFolder(coverFolder());
    fileSystem.move(made, cover);
    return cover;
  } catch (error) {
    removeQuietly(cover);
    throw error;
  } finally {
    removeQuietly(made);
  }
}

function removeQuietly(uri: string): void {
  try {
    fileSystem.remove(uri);
  } catch (error) {
    logFailure('[album-cover] cleanup_failed')(error);
  }
}

function prune(): void {
  const folder = coverFolder();
  if (!fileSystem.info(folder)) return;
  const files = fileSystem
    .list(folder)
    .map((name) => ({ uri: folder + name, info: fileSystem.info(folder + name) }))
    .filter((file): file is { uri: string; info: FileInfo } => file.info?.isDirectory === false);
  if (files.length < FEW_FILES) return;

  let count = files.length;
  let bytes = files.reduce((sum, { info }) => sum + info.size, 0);
  const exceeds = (share: number) =>
    count > ALBUM_COVER_MAX_FILES * share || bytes > ALBUM_COVER_MAX_BYTES * share;
  if (!exceeds(1)) return;

  const before = { count, bytes };
  const timeOf = ({ info }: (typeof files)[number]) => info.createdAt || info.modifiedAt;
  for (const { uri, info } of files.sort((a, b) => timeOf(a) - timeOf(b))) {
    if (!exceeds(KEPT_SHARE)) break;
    try {
      fileSystem.remove(uri);
      count -= 1;
      bytes -= info.size;
    } catch (error) {
      logFailure('[album-cover] evict_failed')(error);
    }
  }
  console.info('[album-cover] pruned', { before, after: { count, bytes } });
}

export const { resolveAlbumVideoCover, pruneAlbumCovers } = createAlbumCovers({
  extractWithRetry,
  shareCoverTask,
});
