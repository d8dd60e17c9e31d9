/** Hands a choice from the avatar picker to the screen that opened it, which takes it once. */
let chosen: string | null = null;

/** "builtin:" and the id of the avatar. */
export function putAvatarPickResult(uri: string): void {
  chosen = uri;
}

export function takeAvatarPickResult(): string | null {
  const taken = chosen;
  chosen = null;
  return taken;
}

export const peekAvatarPickResult = (): string | null => chosen;
