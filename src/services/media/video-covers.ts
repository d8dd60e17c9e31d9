import { messageOf } from '@/lib/errors';
import { createJoinedLoads } from '@/lib/joined-loads';
import { wait } from '@/lib/wait';
import { saveFirstFrame } from '@/platform/media/video-frames';
import { fileSystem } from '@/platform/storage/file-system';

export const VIDEO_COVER_CANCELLED = 'VIDEO_COVER_CANCELLED';

/**
 * How many covers are made at the same time, because phones can decode only a few videos at once.
 */
const MOST_AT_ONCE = 2;
const FIRST_RETRY_MS = 500;
const RETRY_MS = 1500;
const MOST_KEPT = 64;
const COVER = { maxSide: 400, quality: 0.75, timeoutMs: 15_000 };

export interface CoverOptions {
  /** How often to try to make the cover. Once by default. */
  attempts?: number;
  signal?: AbortSignal;
}

interface VideoCoverPorts {
  /** Writes the cover to a file and returns its path. */
  extractCover(uri: string): Promise<string>;
  /** Reads the file and deletes it. */
  takeFile(uri: string): Uint8Array;
}

/**
 * Makes the first frames of videos, as JPEGs. Several calls for the same video share one result.
 * `videoCover` keeps them in memory only, because a file would remain after the video is deleted.
 */
export function createVideoCovers({ extractCover, takeFile }: VideoCoverPorts) {
  const queue: (() => void)[] = [];
  const known = new Map<string, Uint8Array>();
  const loads = createJoinedLoads<string>(cancelled);
  const covers = createJoinedLoads<Uint8Array>(cancelled);
  let running = 0;

  /**
   * Waits until a cover may be made. A finished task passes its slot directly to the next one in the
   * queue, so that no other task can take it in between.
   */
  async function takeSlot(): Promise<void> {
    if (running === MOST_AT_ONCE) return new Promise((resolve) => void queue.push(resolve));
    running += 1;
  }

  function releaseSlot(): void {
    const next = queue.shift();
    if (next) next();
    else running -= 1;
  }

  async function extractWithRetry(
    uri: string,
    attempts: number,
    signal: AbortSignal,
  ): Promise<string> {
    for (let attempt = 1; ; attempt += 1) {
      await takeSlot();
      try {
        assertWanted(signal);
        return await extractCover(uri);
      } catch (error) {
        if (attempt >= attempts || signal.aborted) throw error;
        const details = { attempt, attempts, message: messageOf(error) };
        console.warn('[video-cover] extract failed, retrying', details);
      } finally {
        releaseSlot();
      }
      await wait(attempt === 1 ? FIRST_RETRY_MS : RETRY_MS, signal);
    }
  }

  const shareCoverTask = (
    key: string,
    run: (signal: AbortSignal) => Promise<string>,
    signal?: AbortSignal,
  ): Promise<string> => loads.load(key, { signal }, (load) => run(load.signal));

  function remember(uri: string, cover: Uint8Array): void {
    const [oldest] = known.keys();
    if (oldest !== undefined && known.size >= MOST_KEPT) known.delete(oldest);
    known.set(uri, cover);
  }

  return {
    extractWithRetry,
    shareCoverTask,

    async videoCover(
      uri: string,
      { attempts = 1, signal }: CoverOptions = {},
    ): Promise<Uint8Array> {
      const cover = known.get(uri);
      if (cover) return cover;
      return covers.load(uri, { signal }, async (load) => {
        const made = takeFile(await extractWithRetry(uri, Math.max(1, attempts), load.signal));
        remember(uri, made);
        return made;
      });
    },
  };
}

const cancelled = () => new Error(VIDEO_COVER_CANCELLED);

function assertWanted(signal: AbortSignal): void {
  if (signal.aborted) throw cancelled();
}

export const { extractWithRetry, shareCoverTask, videoCover } = createVideoCovers({
  extractCover: (uri) => saveFirstFrame(uri, COVER),
  takeFile(uri) {
    try {
      return fileSystem.read(uri);
    } finally {
      fileSystem.remove(uri);
    }
  },
});
