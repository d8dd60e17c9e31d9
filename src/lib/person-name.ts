import { DIRECTION_MARKS } from './direction-marks';

export interface NamedPerson {
  remark?: string | null;
  nickname?: string | null;
  username?: string | null;
}

/**
 * The name under which the app shows a person. The fallback is used if nothing is known about them
 * yet.
 */
export function personName(person: NamedPerson | null | undefined, fallback: string): string {
  const username = person?.username?.trim();
  return (
    person?.remark?.trim() || person?.nickname?.trim() || (username && `@${username}`) || fallback
  );
}

/** Matches a visible character. The listed letters are drawn as blanks, so they don't count. */
const VISIBLE = /[^\s\p{Cf}\u115F\u1160\u2800\u3164\uFFA0]/u;

/**
 * Cleans the nickname that another person has chosen. It must not look like a username, change the
 * direction of the text around it, or be invisible.
 */
export function chosenName(nickname: string): string {
  const name = nickname.replace(DIRECTION_MARKS, '').replace(/^[\s\p{Cf}@＠﹫]+/u, '');
  return VISIBLE.test(name) ? name : '';
}
