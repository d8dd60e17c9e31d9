import { type DidHex, didHex } from '@/lib/did';
import { fileSystem } from '@/platform/storage/file-system';
import type { AvatarRef } from './avatar-ref';

// The files and folders in which this device stores the pictures of people and groups.

/** Converts a DID or group id to 32 lower-case hexadecimal digits. Null for anything else. */
export function avatarId(id: string): DidHex | null {
  const body = didHex(id).toLowerCase();
  return /^[0-9a-f]{32}$/.test(body) ? body : null;
}

/** The identity's own pictures. They are kept until it is removed from this device. */
export const ownAvatarFolder = (owner: DidHex): string =>
  `${fileSystem.documentFolder}own-avatar/${owner}/`;

/** Pictures of people and groups that this identity has seen. */
export const seenAvatarFolder = (account: DidHex): string =>
  `${fileSystem.documentFolder}avatar-cache/${account}/`;

/** The file for a picture that is downloaded while `avatar-display-cache` has no open database. */
export const looseAvatarFile = (key: AvatarRef): string =>
  `${fileSystem.cacheFolder}avatar-${key.replace(/[^A-Za-z0-9]/g, '_')}`;
