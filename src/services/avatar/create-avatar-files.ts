import type { DidHex } from '@/lib/did';
import { CodedError, hasCode, logFailure } from '@/lib/errors';
import { wait } from '@/lib/wait';
import { fileSystem } from '@/platform/storage/file-system';
import { readableImageUri } from '@/services/media/media-reader';
import { avatarId, looseAvatarFile, ownAvatarFolder, seenAvatarFolder } from './avatar-places';
import { type AvatarRef, avatarHash } from './avatar-ref';
import { type AvatarDownload, checkWanted, removeIfFalse } from './create-avatar-download';

/** The pauses between the four attempts to download a picture. */
const RETRY_DELAYS_MS = [1000, 3000, 8000];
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

interface AvatarFilesPorts extends AvatarDownload {
  peekAvatarUri(key: AvatarRef): string | undefined;
}

/**
 * Downloads and stores the avatars of people and groups that an identity sees. Only valid pictures
 * are stored.
 */
export function createAvatarFiles(ports: AvatarFilesPorts) {
  const { copyAvatar, downloadAvatar, peekAvatarUri } = ports;
  const preparations = new Map<string, { file: Promise<string>; controller: AbortController }>();
  /** The refused pictures. The keys are the files that they would have had. */
  const refusals = new Map<string, { error: unknown; pause: number; until: number }>();

  function avatarFileUri(account: DidHex, key: AvatarRef): string | null {
    const [owner, hash] = [avatarId(account), avatarHash(key)];
    return owner && hash && seenAvatarFolder(owner) + hash;
  }

  function readAvatarFile(account: DidHex, key: AvatarRef): string | null {
    const file = avatarFileUri(account, key);
    return file && readableImageUri(file);
  }

  async function prepare(account: DidHex, key: AvatarRef, signal: AbortSignal): Promise<string> {
    const file = avatarFileUri(account, key);
    if (!file) throw new CodedError('ERR_AVATAR_KEY');
    if (readableImageUri(file)) return file;
    fileSystem.makeFolder(seenAvatarFolder(account));
    if (await adopt(file, account, key, signal)) return file;
    const refusal = refusals.get(file);
    if (refusal && Date.now() < refusal.until) throw refusal.error;

    for (let attempt = 0; ; attempt += 1) {
      checkWanted(signal);
      try {
        await downloadAvatar(file, key, signal);
        return file;
      } catch (error) {
        logFailure('[avatar-files] download failed', { ref: key, attempt: attempt + 1 })(error);
        if (REFUSED.some((code) => hasCode(error, code))) {
          const pause = refusal ? refusal.pause * 4 : FIRST_PAUSE_MS;
          refusals.set(file, { error, pause, until: Date.now() + pause });
          throw error;
        }
        const delay = RETRY_DELAYS_MS[attempt];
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
      try {
        if (!source || !readableImageUri(source)) continue;
        await copyAvatar(source, file, key, signal);
        return true;
      } catch (error) {
        if (signal.aborted) throw error;
        logFailure('[avatar-files] old cache unavailable', { ref: key })(error);
      }
    }
    return false;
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

    async removeFalseAvatar(account: DidHex, key: AvatarRef): Promise<void> {
      const file = readAvatarFile(account, key);
      if (file) await removeIfFalse(file, key);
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
