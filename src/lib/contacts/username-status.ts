export const USERNAME_MAX = 20;
const USERNAME_MIN = 5;

export interface UsernameStatus {
  hint: string;
  tone: 'plain' | 'good' | 'bad';
  canSave: boolean;
}

/**
 * Reads the username that a server gives somebody. It keeps its capital letters, except for the I:
 * "aIice" would look like "alice". Empty if nobody could have chosen that username in this app, and
 * `undefined` for anything but a text.
 */
export function receivedUsername(value: unknown): string | undefined {
  if (typeof value !== 'string') return undefined;
  const isOne = value.length <= USERNAME_MAX && usernameStatus(value).canSave;
  return isOne ? value.trim().replaceAll('I', 'i') : '';
}

/**
 * The hint below the field while a username is typed. Whether the name is free is checked only when
 * it is saved.
 */
export function usernameStatus(text: string): UsernameStatus {
  const name = text.trim().toLowerCase();
  // Saving an empty name gives up the current one.
  if (name === '') return { hint: '用于搜索添加', tone: 'plain', canSave: true };
  if (!/^[a-z0-9]+$/.test(name)) {
    return { hint: '仅支持英文字母和数字', tone: 'bad', canSave: false };
  }
  return name.length < USERNAME_MIN
    ? { hint: '至少 5 个字符', tone: 'bad', canSave: false }
    : { hint: '✓ 可用', tone: 'good', canSave: true };
}
