export interface NamedPerson {
  remark?: string | null;
  nickname?: string | null;
  username?: string | null;
}

/** How a person is called here. The fallback is for those of whom nothing is known yet. */
export function personName(person: NamedPerson | null | undefined, fallback: string): string {
  const username = person?.username?.trim();
  return (
    person?.remark?.trim() || person?.nickname?.trim() || (username && `@${username}`) || fallback
  );
}

/** They turn the letters around, so that "exe.pdf" may be an "fdp.exe". */
export const DIRECTION_MARKS = /[\u061C\u200E\u200F\u202A-\u202E\u2066-\u2069]/g;

/** Some letters are blank as well. */
const VISIBLE = /[^\s\p{Cf}\u115F\u1160\u2800\u3164\uFFA0]/u;

/**
 * A nickname of somebody else. Anybody can take any, so it mustn't pass for a username, turn the text
 * around it or be invisible.
 */
export function chosenName(nickname: string): string {
  const name = nickname.replace(DIRECTION_MARKS, '').replace(/^[\s\p{Cf}@＠]+/u, '');
  return VISIBLE.test(name) ? name : '';
}
