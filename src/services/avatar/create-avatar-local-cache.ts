import type { Did, DidHex } from '@/lib/did';
import { createKeyedQueue } from '@/lib/keyed-queue';
import { fileSystem } from '@/platform/storage/file-system';
import { readableImageUri } from '@/services/media/media-reader';
import { withTemporaryFile } from '@/services/media/objects/temporary-file';
import type { StringStore } from '@/state/mobile-preferences';
import { avatarId, ownAvatarFolder } from './avatar-places';
import { type AvatarRef, avatarHash } from './avatar-ref';

interface AvatarLocalCachePorts extends Pick<StringStore, 'getString' | 'setString' | 'remove'> {
  serverTimeNow(): number;
}

/**
 * Stores the identity's own pictures, and remembers the last one that could be shown. It is used
 * while a newer one is still loading.
 */
export function createAvatarLocalCache({
  getString,
  setString,
  remove,
  serverTimeNow,
}: AvatarLocalCachePorts) {
  const inTurn = createKeyedQueue();

  function fileOf(did: Did | DidHex, key: AvatarRef): string | null {
    const [owner, hash] = [avatarId(did), avatarHash(key)];
    return owner && hash && ownAvatarFolder(owner) + hash;
  }

  function readOwnAvatar(did: Did | DidHex, key: AvatarRef): string | null {
    const file = fileOf(did, key);
    return file && readableImageUri(file);
  }

  async function forgetLastOwnAvatar(did: DidHex): Promise<void> {
    const owner = avatarId(did);
    if (owner) await inTurn(owner, () => remove(keyOf(owner)));
  }

  return {
    readOwnAvatar,
    forgetLastOwnAvatar,

    /**
     * Copies the user's picture into the identity's folder, and returns the copy's address. Null if
     * `key` names a built-in picture, or if an argument is invalid.
     */
    async saveOwnAvatar(did: DidHex, key: AvatarRef, source: string): Promise<string | null> {
      const [owner, file] = [avatarId(did), fileOf(did, key)];
      if (!owner || !file) return null;
      // Copies are made one after another, because several places may show the same picture and
      // save it at the same time.
      return inTurn(owner, async () => {
        // The file is named after its content, so an existing one is the same picture.
        if (readableImageUri(file)) return file;

        fileSystem.makeFolder(ownAvatarFolder(owner));
        const temporary = `${file}.tmp-${serverTimeNow()}`;
        return withTemporaryFile(temporary, '[avatar-cache] 清理临时头像失败:', async () => {
          await fileSystem.copy(source, temporary);
          fileSystem.move(temporary, file);
          return file;
        });
      });
    },

    async rememberOwnAvatar(did: Did | DidHex, key: AvatarRef): Promise<void> {
      const owner = avatarId(did);
      if (!owner || !readOwnAvatar(did, key)) return;
      await inTurn(owner, () => setString(keyOf(owner), key));
    },

    async readLastOwnAvatar(did: DidHex): Promise<{ key: AvatarRef; uri: string } | null> {
      const owner = avatarId(did);
      const key = owner && (await getString(keyOf(owner)));
      const uri = key && readOwnAvatar(did, key);
      return uri ? { key, uri } : null;
    },

    /** Deletes an identity's own pictures, because it is removed from this device. */
    async removeOwnAvatarCache(did: DidHex): Promise<void> {
      const owner = avatarId(did);
      if (!owner) return;
      await forgetLastOwnAvatar(did);
      fileSystem.remove(ownAvatarFolder(owner));
    },
  };
}

const keyOf = (owner: DidHex): string => `own-avatar.last-good.${owner}`;
