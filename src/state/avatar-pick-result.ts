/** The avatar chosen in the picker. The screen that opened the picker takes it once. */
let chosen: string | null = null;

/**
 * Keeps the chosen avatar for the screen that opened the picker. `uri` is "builtin:" and the id of
 * the avatar.
 */
export function putAvatarPickResult(uri: string): void {
  chosen = uri;
}

export function takeAvatarPickResult(): string | null {
  const taken = chosen;
  chosen = null;
  return taken;
}

export const peekAvatarPickResult = (): string | null => chosen;
