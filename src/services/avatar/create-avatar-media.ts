import { type Did, type DidHex, didHex } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { createSharedRuns } from '@/lib/shared-runs';
import { createSnapshot } from '@/lib/snapshot';
import { wait } from '@/lib/wait';
import { primitives } from '@/platform/primitives';
import { fileSystem } from '@/platform/storage/file-system';
import { logRefusal } from '@/services/http/refusals';
import type { presignMedia } from '@/services/media/objects/media-gateway';
import type { uploadFileRaw } from '@/services/media/objects/media-io';
import { bytesToHex } from '@/services/store/bytes';
import type * as localCache from './avatar-local-cache';
import { avatarId, looseAvatarFile, ownAvatarFolder } from './avatar-places';
import { type AvatarRef, avatarKey, isBuiltinAvatarUri } from './avatar-ref';
import { type AvatarDownload, removeIfFalse } from './create-avatar-download';

/**
 * Pauses between attempts to load the user's own picture. Other pictures are tried again the next
 * time they are shown.
 */
const RETRY_DELAYS_MS = [1000, 3000, 8000];

interface AvatarMediaPorts {
  drawAvatar(file: string): Promise<string>;
  presignMedia: typeof presignMedia;
  uploadFileRaw: typeof uploadFileRaw;
  downloadAvatar: AvatarDownload['downloadAvatar'];
  ownAvatars: typeof localCache;
}

/**
 * Uploads pictures. Also loads the pictures to show while `avatar-display-cache` has no open
 * database.
 */
export function createAvatarMedia({
  drawAvatar,
  presignMedia,
  uploadFileRaw,
  downloadAvatar,
  ownAvatars,
}: AvatarMediaPorts) {
  const files = new Map<AvatarRef, string>();
  /**
   * The last picture of each identity that could be shown. It is used while a newer one is loading.
   */
  const fallbacks = new Map<DidHex, string>();
  const changes = createSnapshot(0);
  const searches = createSharedRuns<boolean>();
  const readings = createSharedRuns<void>();
  /**
   * A counter for each owner. It grows when the picture is cleared, so that work that began earlier
   * can't bring it back.
   */
  const clearings = new Map<DidHex, number>();

  const changed = () => changes.set(changes.get() + 1);

  function setFile(key: AvatarRef, uri: string): void {
    files.set(key, uri);
    changed();
  }

  function setFallback(owner: DidHex, uri: string): void {
    fallbacks.set(owner, uri);
    changed();
  }

  function untilCleared(owner: DidHex): () => boolean {
    const begun = clearings.get(owner);
    return () => clearings.get(owner) === begun;
  }

  /** The user's own picture, if it is stored. */
  async function findOwn(key: AvatarRef, owner: DidHex): Promise<string | null> {
    const file = owner ? ownAvatars.readOwnAvatar(owner, key) : null;
    return file && ((await removeIfFalse(file, key)) ? null : file);
  }

  async function download(key: AvatarRef): Promise<string> {
    const file = looseAvatarFile(key);
    await downloadAvatar(file, key, new AbortController().signal);
    return file;
  }

  /** Loads a picture from this device or the server. Resolves to whether that was possible. */
  const find = (key: AvatarRef, owner: DidHex): Promise<boolean> =>
    searches.run(key, async () => {
      try {
        setFile(key, (await findOwn(key, owner)) ?? (await download(key)));
        return true;
      } catch (error) {
        logRefusal('[avatar] 头像解析失败:', { key })(error);
        return false;
      }
    });

  return {
    subscribeAvatar: changes.subscribe,

    readAvatarSnapshot: (key: AvatarRef, owner: DidHex): string | null =>
      files.get(key) ?? fallbacks.get(owner) ?? null,

    peekAvatarUri: (key: AvatarRef): string | undefined => files.get(key),

    /**
     * Uploads a picture that everybody can see. Built-in pictures aren't uploaded. With `owner`,
     * the picture is also stored on this device.
     */
    async uploadAvatar(picture: string, owner?: Did): Promise<AvatarRef> {
      if (isBuiltinAvatarUri(picture)) return picture;
      const file = await drawAvatar(picture);
      const key = avatarKey(bytesToHex(primitives.sha256(fileSystem.read(file))));
      await uploadFileRaw(await presignMedia(key, 'put'), file);
      const own = owner
        ? await ownAvatars
            .saveOwnAvatar(didHex(owner), key, file)
            .catch(logFailure('[avatar] 上传成功，但本人头像本地缓存写入失败:'))
        : null;
      setFile(key, own ?? file);
      return key;
    },

    loadOwnFallback: (owner: DidHex): Promise<void> =>
      readings.run(owner, async () => {
        if (fallbacks.has(owner)) return;
        const isCurrent = untilCleared(owner);
        const last = await ownAvatars
          .readLastOwnAvatar(owner)
          .then((found) => found && findOwn(found.key, owner))
          .catch(logFailure('[avatar] 读取本人头像本地缓存失败:'));
        if (last && isCurrent() && !fallbacks.has(owner)) setFallback(owner, last);
      }),

    /**
     * Loads the picture of a person or group. If that fails and `owner` is set, because it is the
     * user's own picture, this tries again a few times.
     */
    async scheduleAvatarResolution(
      key: AvatarRef,
      owner: DidHex,
      signal: AbortSignal,
    ): Promise<void> {
      const delays = owner ? RETRY_DELAYS_MS : [];
      for (const delay of [0, ...delays]) {
        if (delay) await wait(delay, signal);
        if (signal.aborted || files.has(key) || (await find(key, owner))) return;
      }
    },

    /**
     * Keeps a copy of the user's own picture after it has loaded. The copy is shown later while a
     * newer picture is loading.
     */
    async persistDisplayedAvatar(
      key: AvatarRef,
      owner: DidHex,
      signal: AbortSignal,
    ): Promise<void> {
      const file = files.get(key);
      if (!owner || !file) return;
      const isCurrent = untilCleared(owner);
      const isWanted = () => !signal.aborted && isCurrent();
      try {
        const uri = await ownAvatars.saveOwnAvatar(didHex(owner), key, file);
        if (!uri || !isWanted()) return;
        await ownAvatars.rememberOwnAvatar(owner, key);
        if (isWanted()) setFallback(owner, uri);
      } catch (error) {
        logFailure('[avatar] 本人头像持久化失败:')(error);
      }
    },

    /**
     * Call this when the user has replaced their picture with a built-in one. Set `removeFiles`
     * when the identity is removed from this device.
     */
    async clearOwnAvatarDisplay(did: Did, removeFiles = false): Promise<void> {
      const owner = avatarId(did);
      if (!owner) return;
      clearings.set(owner, (clearings.get(owner) ?? 0) + 1);
      fallbacks.delete(owner);
      changed();
      if (!removeFiles) return ownAvatars.forgetLastOwnAvatar(owner);

      await ownAvatars.removeOwnAvatarCache(owner);
      for (const [key, uri] of files) {
        if (uri.startsWith(ownAvatarFolder(owner))) files.delete(key);
      }
      changed();
    },
  };
}
