import { type Did, type DidHex, didHex } from '@/lib/did';
import { fileSystem } from '@/platform/storage/file-system';
import type { AvatarRef } from './avatar-ref';

// Where pictures lie on this device.

/** Names an identity or a group in 32 lower-case hex digits. Null for whatever is neither. */
export function avatarId(id: Did | string): DidHex | null {
  const body = didHex(id).toLowerCase();
  return /^[0-9a-f]{32}$/.test(body) ? body : null;
}

/** What an identity has shown of itself, kept as long as it is on this device. */
export const ownAvatarFolder = (owner: DidHex): string =>
  `${fileSystem.documentFolder}own-avatar/${owner}/`;

/** The pictures of people and groups that an identity sees. */
export const seenAvatarFolder = (account: DidHex): string =>
  `${fileSystem.documentFolder}avatar-cache/${account}/`;

/** For pictures that are shown while nobody is signed in. */
export const looseAvatarFile = (key: AvatarRef): string =>
  `${fileSystem.cacheFolder}avatar-${key.replace(/[^A-Za-z0-9]/g, '_')}`;

/** A file with something in it. */
export function isUsableFile(uri: string): boolean {
  const found = fileSystem.info(uri);
  return found !== null && !found.isDirectory && found.size > 0;
}
