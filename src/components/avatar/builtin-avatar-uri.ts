import { fnv1aUtf16 } from '@/lib/fnv1a';
import { BUILTIN_AVATAR_URI_PREFIX, isBuiltinAvatarUri } from '@/services/avatar/avatar-ref';
import { BUILTIN_AVATARS, type BuiltinAvatarEntry, builtinAvatarById } from './builtin-avatars';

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
