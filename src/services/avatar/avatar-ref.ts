/**
 * Refers to the picture of a person or a group: either "avatar/" and the SHA-256 hash of the
 * picture in 64 lower-case hexadecimal digits, or a built-in picture ("builtin:…").
 */
export type AvatarRef = string;

type AvatarKey = `avatar/${string}`;
type MaybeRef = AvatarRef | null | undefined;

export const BUILTIN_AVATAR_URI_PREFIX = 'builtin:';

/**
 * The address of a picture that is part of the app. It can stand wherever a picture's file address
 * can.
 */
type BuiltinAvatarUri = `${typeof BUILTIN_AVATAR_URI_PREFIX}${string}`;

/** Also true for built-in pictures that this version of the app doesn't have. */
export const isBuiltinAvatarUri = (uri: MaybeRef): uri is BuiltinAvatarUri =>
  uri?.startsWith(BUILTIN_AVATAR_URI_PREFIX) ?? false;

export const avatarKey = (sha256: string): AvatarKey => `avatar/${sha256}`;

/** True for uploaded pictures, false for built-in ones and invalid values. */
export const isAvatarKey = (ref: MaybeRef): ref is AvatarKey => avatarHash(ref) !== null;

/**
 * The hash of an uploaded picture, which is also the name of its file on this device. Null for
 * built-in pictures and invalid values.
 */
export function avatarHash(ref: MaybeRef): string | null {
  const [, hash] = /^avatar\/([0-9a-fA-F]{64})$/.exec(ref ?? '') ?? [];
  return hash?.toLowerCase() ?? null;
}

/**
 * Accepts only picture references. People can write anything into their profiles and groups, and
 * every viewer's device would load it: a picture on the web would reveal who looks at it, from
 * where and when, and a small SVG can take minutes to draw.
 */
export const receivedAvatar = (value: unknown): AvatarRef | undefined =>
  typeof value === 'string' && (isAvatarKey(value) || /^builtin:[\w-]{1,64}$/.test(value))
    ? value
    : undefined;
