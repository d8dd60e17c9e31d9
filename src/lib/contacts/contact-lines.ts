import { type Did, shortDid } from '@/lib/did';
import { type NamedPerson, personName } from '@/lib/person-name';

/** A contact in a list: how it is called, and below that what else tells it apart. */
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
