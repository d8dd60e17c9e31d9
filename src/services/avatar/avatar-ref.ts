/**
 * How to draw a person or a group: "avatar/" and the SHA-256 of a picture in 64 lower-case hex digits,
 * or a built-in picture ("builtin:…").
 */
export type AvatarRef = string;

type AvatarKey = `avatar/${string}`;
type MaybeRef = AvatarRef | null | undefined;

export const BUILTIN_AVATAR_URI_PREFIX = 'builtin:';

/** Names a picture that every app has. Stands wherever the address of an avatar can stand. */
type BuiltinAvatarUri = `${typeof BUILTIN_AVATAR_URI_PREFIX}${string}`;

/** True for ids that this app lacks, too. */
export const isBuiltinAvatarUri = (uri: MaybeRef): uri is BuiltinAvatarUri =>
  uri?.startsWith(BUILTIN_AVATAR_URI_PREFIX) ?? false;

export const avatarKey = (sha256: string): AvatarKey => `avatar/${sha256}`;

/** Whether the picture has to be fetched from the media server. */
export const isAvatarKey = (ref: MaybeRef): ref is AvatarKey => avatarHash(ref) !== null;

/** The name under which the picture is stored. Null for whatever never is. */
export function avatarHash(ref: MaybeRef): string | null {
  const [, hash] = /^avatar\/([0-9a-fA-F]{64})$/.exec(ref ?? '') ?? [];
  return hash?.toLowerCase() ?? null;
}

/**
 * People write what they like into their profiles and groups, and all who see them would draw it: a picture
 * on the web tells who looks at it, from where and when, and a few drawn lines can take minutes.
 */
export const receivedAvatar = (value: unknown): AvatarRef | undefined =>
  typeof value === 'string' && (isAvatarKey(value) || /^builtin:[\w-]{1,64}$/.test(value))
    ? value
    : undefined;
