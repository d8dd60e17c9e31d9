import type { Did, DidHex } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { createKeyedQueue } from '@/lib/keyed-queue';
import type { FileSystem } from '@/platform/file-system';
import type { StringStore } from '@/state/mobile-preferences';
import { avatarOwner, isUsableFile, ownAvatarFolder } from './avatar-places';
import { type AvatarRef, avatarHash } from './avatar-ref';

interface AvatarLocalCachePorts {
  files: Pick<FileSystem, 'makeFolder' | 'copy' | 'move' | 'remove'>;
  texts: Pick<StringStore, 'getString' | 'setString' | 'remove'>;
  serverTimeNow(): number;
}

/**
 * Keeps an identity's own pictures, and which of them was good last: it is drawn while a newer one
 * isn't there yet.
 */
export function createAvatarLocalCache({ files, texts, serverTimeNow }: AvatarLocalCachePorts) {
  const inTurn = createKeyedQueue();
  /** How often the last good picture of an owner was forgotten, so that a late note ends. */
  const forgotten = new Map<DidHex, number>();

  function fileOf(did: Did, key: AvatarRef): string | null {
    const [owner, hash] = [avatarOwner(did), avatarHash(key)];
    return owner && hash && ownAvatarFolder(owner) + hash;
  }

  function readOwnAvatar(did: Did, key: AvatarRef): string | null {
    const file = fileOf(did, key);
    return file && isUsableFile(file) ? file : null;
  }

  async function forgetLastOwnAvatar(did: Did): Promise<void> {
    const owner = avatarOwner(did);
    if (!owner) return;
    forgotten.set(owner, (forgotten.get(owner) ?? 0) + 1);
    await inTurn(owner, () => texts.remove(keyOf(owner)));
  }

  return {
    readOwnAvatar,
    forgetLastOwnAvatar,

    /** Gives the copy. Null for what is no picture of an identity. */
    async saveOwnAvatar(did: Did, key: AvatarRef, source: string): Promise<string | null> {
      const [owner, file] = [avatarOwner(did), fileOf(did, key)];
      if (!owner || !file) return null;
      // Named after its content, so an existing file is the same.
      if (isUsableFile(file)) return file;

      files.makeFolder(ownAvatarFolder(owner));
      const temporary = `${file}.tmp-${serverTimeNow()}`;
      try {
        await files.copy(source, temporary);
        files.move(temporary, file);
        return file;
      } finally {
        await remove(temporary).catch(logFailure('[avatar-cache] 清理临时头像失败:'));
      }
    },

    async rememberOwnAvatar(did: Did, key: AvatarRef): Promise<void> {
      const owner = avatarOwner(did);
      if (!owner || !readOwnAvatar(did, key)) return;
      const begun = forgotten.get(owner);
      await inTurn(owner, async () => {
        if (forgotten.get(owner) === begun) await texts.setString(keyOf(owner), key);
      });
    },

    async readLastOwnAvatar(did: Did): Promise<{ key: AvatarRef; uri: string } | null> {
      const owner = avatarOwner(did);
      const key = owner && (await texts.getString(keyOf(owner)));
      const uri = key && readOwnAvatar(did, key);
      return uri ? { key, uri } : null;
    },

    /** For an identity that leaves this device. */
    async removeOwnAvatarCache(did: Did): Promise<void> {
      const owner = avatarOwner(did);
      if (!owner) return;
      await forgetLastOwnAvatar(did);
      files.remove(ownAvatarFolder(owner));
    },
  };

  async function remove(uri: string): Promise<void> {
    files.remove(uri);
  }
}

const keyOf = (owner: DidHex): string => `own-avatar.last-good.${owner}`;
