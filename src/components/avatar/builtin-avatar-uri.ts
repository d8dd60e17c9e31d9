import { fnv1aUtf16 } from '@/lib/fnv1a';
import { BUILTIN_AVATAR_URI_PREFIX, isBuiltinAvatarUri } from '@/services/avatar/avatar-ref';
import { BUILTIN_AVATARS, type BuiltinAvatarEntry, builtinAvatarById } from './builtin-avatars';

/**
 * The built-in avatar with this address. Undefined for any other address, and for an avatar that
 * this version doesn't have.
 */
export const builtinAvatarOf = (uri: string | null | undefined): BuiltinAvatarEntry | undefined =>
  isBuiltinAvatarUri(uri)
    ? builtinAvatarById(uri.slice(BUILTIN_AVATAR_URI_PREFIX.length))
    : undefined;

/** The avatar for a person who has chosen none. It is the same on every phone. */
export function builtinAvatarFor(seed: string): BuiltinAvatarEntry {
  const index = fnv1aUtf16(seed) % BUILTIN_AVATARS.length;
  return BUILTIN_AVATARS[index] as BuiltinAvatarEntry;
}

export const builtinAvatarIdFor = (seed: string): string => builtinAvatarFor(seed).id;
