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
