import { fnv1aUtf16 } from '@/lib/fnv1a';
import { BUILTIN_AVATARS, type BuiltinAvatarEntry, builtinAvatarById } from './builtin-avatars';

export const BUILTIN_AVATAR_URI_PREFIX = 'builtin:';

/** Names a picture that every app has. Stands wherever the address of an avatar can stand. */
export type BuiltinAvatarUri = `${typeof BUILTIN_AVATAR_URI_PREFIX}${string}`;

/** True for ids that this app lacks, too. */
export const isBuiltinAvatarUri = (uri: string | null | undefined): uri is BuiltinAvatarUri =>
  uri?.startsWith(BUILTIN_AVATAR_URI_PREFIX) ?? false;

/** The picture that an address names, if it names one that this app has. */
export const builtinAvatarOf = (uri: string | null | undefined): BuiltinAvatarEntry | undefined =>
  isBuiltinAvatarUri(uri)
    ? builtinAvatarById(uri.slice(BUILTIN_AVATAR_URI_PREFIX.length))
    : undefined;

/** The picture of somebody who has chosen none: the same on every phone. */
export function builtinAvatarFor(seed: string): BuiltinAvatarEntry {
  const index = fnv1aUtf16(seed) % BUILTIN_AVATARS.length;
  return BUILTIN_AVATARS[index] as BuiltinAvatarEntry;
}

export const builtinAvatarIdFor = (seed: string): string => builtinAvatarFor(seed).id;
