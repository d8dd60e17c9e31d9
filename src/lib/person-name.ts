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
