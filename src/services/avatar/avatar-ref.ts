/**
 * How to draw a person or a group: "avatar/" and the SHA-256 of a picture in 64 lower-case hex digits,
 * a built-in picture ("builtin:…"), or the address of one that is on this device.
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
export const isAvatarKey = (ref: MaybeRef): ref is AvatarKey => ref?.startsWith('avatar/') === true;

/** The name under which the picture is stored. Null for whatever never is. */
export function avatarHash(ref: MaybeRef): string | null {
  const [, hash] = /^avatar\/([0-9a-f]{64})$/i.exec(ref ?? '') ?? [];
  return hash?.toLowerCase() ?? null;
}

/**
 * What can be drawn as it is. People write what they like into their profile: a picture on the web would
 * tell them who looks at it, from where and when.
 */
export const pictureHere = (ref: MaybeRef): AvatarRef | null =>
  ref && /^(builtin|data|file):/i.test(ref) ? ref : null;
