import { shortDid } from '@/lib/did';
import { type NamedPerson, personName } from '@/lib/person-name';
import type { PushSender } from './push-envelope';

/**
 * The title of a notification: the group's name, or else the name by which the user knows the
 * person.
 */
export function pushTitleName(
  identity: PushSender | null | undefined,
  contact: NamedPerson | null | undefined,
): string | undefined {
  if (!identity) return undefined;
  const group = identity.groupName?.trim();
  return (
    group || personName(contact, personName({ ...identity, remark: null }, shortDid(identity.did)))
  );
}
