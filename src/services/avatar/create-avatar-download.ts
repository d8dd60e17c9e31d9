import { CodedError, logFailure, messageOf } from '@/lib/errors';
import { pictureSize } from '@/lib/picture-size';
import { wait } from '@/lib/wait';
import { primitives } from '@/platform/primitives';
import { fileSystem, type Transfer } from '@/platform/storage/file-system';
import { readableImageUri } from '@/services/media/media-reader';
import { withTemporaryFile } from '@/services/media/objects/temporary-file';
import { smallerPicture } from '@/services/media/smaller-picture';
import { bytesToHex, concatU8, utf8 } from '@/services/store/bytes';
import { type AvatarRef, avatarHash } from './avatar-ref';
import { AVATAR_SIDE_MAX } from './draw-avatar';

/** The timeout for one attempt, including the request for the download address. */
const TIMEOUT_MS = 15_000;
/**
 * The size of the largest file that is downloaded. Otherwise a single picture could use up the data
 * plan of everybody who sees it.
 */
const MOST_BYTES = 10 * 1024 * 1024;
/**
 * Pictures with more pixels than this are refused. Even a small file can contain more pixels than
 * fit into memory, which crashes the app.
 */
const MOST_PIXELS = 25_000_000;

interface AvatarDownloadPorts {
  loadImage(): Promise<{
    /** Reads the width and height of a picture. Rejects if the file isn't one. */
    imageSize(uri: string): Promise<{ width: number; height: number }>;
  }>;
  presignMedia(key: AvatarRef, method: 'get'): Promise<string>;
}

export type AvatarDownload = ReturnType<typeof createAvatarDownload>;

/** Downloads the pictures of people and groups, and refuses false and harmful ones. */
export function createAvatarDownload({ loadImage, presignMedia }: AvatarDownloadPorts) {
  let temporaryFiles = 0;

  const temporaryFor = (file: string): string => `${file}.tmp-${++temporaryFiles}`;

  /**
   * Rejects if the file isn't a picture that the phone can draw, or isn't the one of `key`. Resolves
   * to whether `makeSmall` still has to draw it.
   */
  async function checkAvatar(uri: string, key: AvatarRef, isOurs = isAvatar): Promise<boolean> {
    const bytes = await fileSystem.readAsync(uri);
    const told = pictureSize(bytes);
    if (!told || told.width * told.height > MOST_PIXELS) throw new CodedError('ERR_AVATAR_IMAGE');
    const isLarge = Math.max(told.width, told.height) > AVATAR_SIDE_MAX;
    if (!isLarge) {
      const { imageSize } = await loadImage();
      const { width, height } = await imageSize(uri).catch(refuse);
      if (!(width > 0 && height > 0)) throw new CodedError('ERR_AVATAR_IMAGE');
    }
    if (!isOurs(bytes, key)) throw new CodedError('ERR_AVATAR_OTHER');
    return isLarge;
  }

  /** A list with many pictures as large as others may upload them would stand still for seconds. */
  async function makeSmall(file: string, key: AvatarRef): Promise<void> {
    const small = await smallerPicture(file, AVATAR_SIDE_MAX).catch(refuse);
    await fileSystem.writeAsync(file, concatU8(small, signatureOf(key)));
  }

  /** Takes over a picture that lies elsewhere on this device. Rejects if it is a false one. */
  async function copyAvatar(
    source: string,
    file: string,
    key: AvatarRef,
    signal: AbortSignal,
  ): Promise<void> {
    const isLarge = await checkAvatar(source, key, isStoredAvatar);
    checkWanted(signal);
    const temporary = temporaryFor(file);
    await withTemporaryFile(temporary, '[avatar-files] adopt cleanup failed', async () => {
      await fileSystem.copy(source, temporary);
      if (isLarge) await makeSmall(temporary, key);
      checkWanted(signal);
      fileSystem.move(temporary, file);
    });
  }

  function downloadAvatar(file: string, key: AvatarRef, signal: AbortSignal): Promise<void> {
    const temporary = temporaryFor(file);
    let transfer: Transfer | undefined;
    let isTooLarge = false;
    let isLarge = false;

    const work = async (isOver: () => boolean) => {
      const url = await presignMedia(key, 'get');
      if (isOver()) return;
      transfer = fileSystem.download(url, temporary, {
        foreground: true,
        onProgress(received, total) {
          isTooLarge = Math.max(received, total) > MOST_BYTES;
          if (isTooLarge) void transfer?.cancel().catch(() => {});
        },
      });
      const status = (await transfer.response)?.status;
      if (isTooLarge) throw new CodedError('ERR_AVATAR_SIZE');
      if (!status || status < 200 || status > 299) {
        throw new CodedError(`ERR_AVATAR_HTTP_${status ?? 'cancelled'}`);
      }
      if (!readableImageUri(temporary)) throw new CodedError('ERR_AVATAR_EMPTY');
      isLarge = await checkAvatar(temporary, key);
    };

    return withTemporaryFile(temporary, '[avatar-files] cleanup failed', async () => {
      try {
        await withinTime(work, signal);
      } catch (error) {
        // Once the download is cancelled, nothing is written any more, so the temporary file can be
        // deleted.
        await transfer?.cancel().catch(logFailure('[avatar-files] cancel failed', { ref: key }));
        throw error;
      }
      if (isLarge) await makeSmall(temporary, key);
      checkWanted(signal);
      fileSystem.move(temporary, file);
    });
  }

  return { copyAvatar, downloadAvatar };
}

function refuse(error: unknown): never {
  throw new CodedError('ERR_AVATAR_IMAGE', messageOf(error));
}

/**
 * Whether these are the bytes of the picture, which is named after their hash. Without this check,
 * the server could show any picture as that of a person.
 */
const isAvatar = (bytes: Uint8Array, key: AvatarRef): boolean =>
  bytesToHex(primitives.sha256(bytes)) === avatarHash(key);

/**
 * What the app writes behind a picture that it makes small. The picture then has another hash than
 * the one after which it is named.
 */
const signatureOf = (key: AvatarRef): Uint8Array => utf8(`\n${avatarHash(key)}`);

/** Whether a picture on this device is the one of `key`. It may have been made small. */
function isStoredAvatar(bytes: Uint8Array, key: AvatarRef): boolean {
  const end = signatureOf(key);
  return bytesToHex(bytes.subarray(-end.length)) === bytesToHex(end) || isAvatar(bytes, key);
}

/**
 * Deletes a stored picture that isn't the one of `key`, and returns whether it has. Earlier versions
 * of the app took whatever the server gave for the user's own picture.
 */
export async function removeIfFalse(file: string, key: AvatarRef): Promise<boolean> {
  if (isStoredAvatar(await fileSystem.readAsync(file), key)) return false;
  fileSystem.remove(file);
  return true;
}

export function checkWanted(signal: AbortSignal): void {
  if (signal.aborted) throw new CodedError('ERR_AVATAR_CANCELLED');
}

/** Runs a download with a time limit. Rejects when the time is over or the signal aborts. */
async function withinTime(
  task: (isOver: () => boolean) => Promise<void>,
  signal: AbortSignal,
): Promise<void> {
  const end = new AbortController();
  const abort = () => end.abort();
  signal.addEventListener('abort', abort);
  if (signal.aborted) abort();

  const over = wait(TIMEOUT_MS, end.signal).then(() => {
    throw new CodedError(signal.aborted ? 'ERR_AVATAR_CANCELLED' : 'ERR_AVATAR_TIMEOUT');
  });
  try {
    await Promise.race([task(() => end.signal.aborted), over]);
  } finally {
    signal.removeEventListener('abort', abort);
    abort();
  }
}
