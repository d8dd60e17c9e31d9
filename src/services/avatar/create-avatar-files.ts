import type { DidHex } from '@/lib/did';
import { CodedError, hasCode, logFailure, messageOf } from '@/lib/errors';
import { pictureSize } from '@/lib/picture-size';
import { wait } from '@/lib/wait';
import { primitives } from '@/platform/primitives';
import { fileSystem, type Transfer } from '@/platform/storage/file-system';
import { withTemporaryFile } from '@/services/media/objects/temporary-file';
import { bytesToHex } from '@/services/store/bytes';
import {
  avatarId,
  isUsableFile,
  looseAvatarFile,
  ownAvatarFolder,
  seenAvatarFolder,
} from './avatar-places';
import { type AvatarRef, avatarHash } from './avatar-ref';

/** The timeout for one attempt, including the request for the download address. */
export const AVATAR_DOWNLOAD_TIMEOUT_MS = 15_000;
/** The pauses between the four attempts to download a picture. */
export const AVATAR_RETRY_DELAYS_MS = [1000, 3000, 8000];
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
/**
 * The errors of a picture that the server sends but the app refuses: it is too large, can't be
 * drawn, or isn't the one that was asked for. Another download would probably be for nothing.
 */
const REFUSED = ['ERR_AVATAR_SIZE', 'ERR_AVATAR_IMAGE', 'ERR_AVATAR_OTHER'];
/**
 * How long a picture isn't downloaded again after its first refusal. Each further refusal makes the
 * pause four times as long. The picture isn't given up for good, because the cause may have passed:
 * a Wi-Fi that answered with its sign-in page, or too little memory to draw.
 */
const FIRST_PAUSE_MS = 60_000;

interface AvatarFilesPorts {
  loadImage(): Promise<{
    /** Reads the width and height of a picture. Rejects if the file isn't one. */
    imageSize(uri: string): Promise<{ width: number; height: number }>;
  }>;
  peekAvatarUri(key: AvatarRef): string | undefined;
  presignMedia(key: AvatarRef, method: 'get'): Promise<string>;
}

/**
 * Downloads and stores the avatars of people and groups that an identity sees. Only valid pictures
 * are stored.
 */
export function createAvatarFiles({ loadImage, peekAvatarUri, presignMedia }: AvatarFilesPorts) {
  const preparations = new Map<string, { file: Promise<string>; controller: AbortController }>();
  /** The refused pictures. The keys are the files that they would have had. */
  const refusals = new Map<string, { error: unknown; pause: number; until: number }>();
  let temporaryFiles = 0;

  const temporaryFor = (file: string): string => `${file}.tmp-${++temporaryFiles}`;

  function avatarFileUri(account: DidHex, key: AvatarRef): string | null {
    const [owner, hash] = [avatarId(account), avatarHash(key)];
    return owner && hash && seenAvatarFolder(owner) + hash;
  }

  function readAvatarFile(account: DidHex, key: AvatarRef): string | null {
    const file = avatarFileUri(account, key);
    return file && isUsableFile(file) ? file : null;
  }

  /** Rejects if the file isn't a picture that the phone can draw. Returns its bytes. */
  async function checkPicture(uri: string): Promise<Uint8Array> {
    const bytes = await fileSystem.readAsync(uri);
    const told = pictureSize(bytes);
    if (!told || told.width * told.height > MOST_PIXELS) throw new CodedError('ERR_AVATAR_IMAGE');
    const { imageSize } = await loadImage();
    const { width, height } = await imageSize(uri).catch((error) => {
      throw new CodedError('ERR_AVATAR_IMAGE', messageOf(error));
    });
    if (!(width > 0 && height > 0)) throw new CodedError('ERR_AVATAR_IMAGE');
    return bytes;
  }

  async function prepare(account: DidHex, key: AvatarRef, signal: AbortSignal): Promise<string> {
    const file = avatarFileUri(account, key);
    if (!file) throw new CodedError('ERR_AVATAR_KEY');
    if (isUsableFile(file)) return file;
    fileSystem.makeFolder(seenAvatarFolder(account));
    if (await adopt(file, account, key, signal)) return file;
    const refusal = refusals.get(file);
    if (refusal && Date.now() < refusal.until) throw refusal.error;

    for (let attempt = 0; ; attempt += 1) {
      checkWanted(signal);
      try {
        await download(file, key, signal);
        return file;
      } catch (error) {
        logFailure('[avatar-files] download failed', { ref: key, attempt: attempt + 1 })(error);
        if (REFUSED.some((code) => hasCode(error, code))) {
          const pause = refusal ? refusal.pause * 4 : FIRST_PAUSE_MS;
          refusals.set(file, { error, pause, until: Date.now() + pause });
          throw error;
        }
        const delay = AVATAR_RETRY_DELAYS_MS[attempt];
        if (signal.aborted || delay === undefined) throw error;
        await wait(delay, signal);
      }
    }
  }

  /**
   * Copies the avatar to `file` if another folder on this device has it. Otherwise resolves to
   * false.
   */
  async function adopt(
    file: string,
    account: DidHex,
    key: AvatarRef,
    signal: AbortSignal,
  ): Promise<boolean> {
    const own = ownAvatarFolder(account) + avatarHash(key);
    for (const source of [peekAvatarUri(key), own, looseAvatarFile(key)]) {
      if (!source) continue;
      try {
        if (!isUsableFile(source)) continue;
        await checkPicture(source);
        checkWanted(signal);
        const temporary = temporaryFor(file);
        await withTemporaryFile(temporary, '[avatar-files] adopt cleanup failed', async () => {
          await fileSystem.copy(source, temporary);
          checkWanted(signal);
          fileSystem.move(temporary, file);
        });
        return true;
      } catch (error) {
        if (signal.aborted) throw error;
        logFailure('[avatar-files] old cache unavailable', { ref: key })(error);
      }
    }
    return false;
  }

  function download(file: string, key: AvatarRef, signal: AbortSignal): Promise<void> {
    const temporary = temporaryFor(file);
    let transfer: Transfer | undefined;
    let isTooLarge = false;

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
      if (!isUsableFile(temporary)) throw new CodedError('ERR_AVATAR_EMPTY');
      // The name of a picture is its hash. Without this check, the server could show any picture as
      // that of a person.
      const hash = bytesToHex(primitives.sha256(await checkPicture(temporary)));
      if (hash !== avatarHash(key)) throw new CodedError('ERR_AVATAR_OTHER');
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
      checkWanted(signal);
      fileSystem.move(temporary, file);
    });
  }

  function cancelAvatarDownloads(account: DidHex): void {
    for (const [id, { controller }] of preparations) {
      if (id.startsWith(`${account.toLowerCase()}:`)) controller.abort();
    }
  }

  return {
    avatarFileUri,
    readAvatarFile,
    cancelAvatarDownloads,

    /** Downloads the picture unless it is stored. Simultaneous calls share one download. */
    prepareAvatarFile(account: DidHex, key: AvatarRef): Promise<string> {
      const id = `${account.toLowerCase()}:${key}`;
      const running = preparations.get(id);
      if (running && !running.controller.signal.aborted) return running.file;

      const controller = new AbortController();
      const file = prepare(account.toLowerCase(), key, controller.signal).finally(() => {
        if (preparations.get(id)?.controller === controller) preparations.delete(id);
      });
      preparations.set(id, { file, controller });
      return file;
    },

    removeAvatarFile(account: DidHex, key: AvatarRef): void {
      const file = avatarFileUri(account, key);
      if (file) fileSystem.remove(file);
    },

    /**
     * Deletes all pictures that aren't in `kept`, and incomplete downloads. Returns which of `kept`
     * exist, because checking each file separately would slow down the start.
     */
    pruneAvatarFiles(
      account: DidHex,
      kept: readonly AvatarRef[],
      isCurrent: () => boolean = () => true,
    ): AvatarRef[] {
      const folder = seenAvatarFolder(account.toLowerCase());
      if (!fileSystem.info(folder)) return [];
      const names = new Set(kept.map(avatarHash));
      const found = fileSystem.list(folder);
      for (const name of found) {
        if (!isCurrent()) break;
        const isOurs = /^[0-9a-f]{64}(\.tmp-\d+)?$/.test(name);
        if (isOurs && !names.has(name)) fileSystem.remove(folder + name);
      }
      const here = new Set(found);
      return kept.filter((ref) => here.has(avatarHash(ref) ?? ''));
    },

    /** Deletes the pictures that an identity has seen, because it is removed from this device. */
    async removeAvatarAccountFiles(account: DidHex): Promise<void> {
      const owner = avatarId(account);
      if (!owner) return;
      cancelAvatarDownloads(owner);
      fileSystem.remove(seenAvatarFolder(owner));
    },
  };
}

function checkWanted(signal: AbortSignal): void {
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

  const over = wait(AVATAR_DOWNLOAD_TIMEOUT_MS, end.signal).then(() => {
    throw new CodedError(signal.aborted ? 'ERR_AVATAR_CANCELLED' : 'ERR_AVATAR_TIMEOUT');
  });
  try {
    await Promise.race([task(() => end.signal.aborted), over]);
  } finally {
    signal.removeEventListener('abort', abort);
    abort();
  }
}
