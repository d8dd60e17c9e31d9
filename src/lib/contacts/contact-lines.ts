import { type Did, shortDid } from '@/lib/did';
import { type NamedPerson, personName } from '@/lib/person-name';

/**
 * The two lines of a contact in a list: the name, and below it something that tells apart contacts
 * with the same name.
 */
export function contactLines({ did, username, ...names }: NamedPerson & { did: Did }): {
  title: string;
  sub: string | null;
} {
  const id = shortDid(did);
  const handle = personName({ username }, id);
  const name = personName({ remark: names.remark, nickname: names.nickname }, '');
  return name && name !== handle
    ? { title: name, sub: handle }
    : { title: handle, sub: handle === id ? null : id };
}
