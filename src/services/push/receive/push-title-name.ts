import { shortDid } from '@/lib/did';
import { type NamedPerson, personName } from '@/lib/person-name';
import type { PushSender } from './push-envelope';

/** How a notification calls somebody: the group first, then the name that the user knows. */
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
