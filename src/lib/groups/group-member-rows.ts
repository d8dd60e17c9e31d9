import { bodyOf, type Did } from '@/lib/did';
import type { GroupMember } from '@/services/groups/requests/group-types';

/**
 * Lists the current members: the owner first, then the others in stored order. The search finds
 * parts of a shown name or of a DID. Without a search text `nameOf` isn't called.
 */
export function groupMemberRows(
  members: readonly GroupMember[],
  search: string,
  nameOf: (did: Did) => string,
): GroupMember[] {
  const wanted = search.trim().toLowerCase();
  const isFound = (did: Did) =>
    !wanted || bodyOf(did).includes(wanted) || nameOf(did).toLowerCase().includes(wanted);
  const found = members.filter(
    ({ status, memberRef }) => status === 'active' && isFound(memberRef),
  );
  return [
    ...found.filter(({ role }) => role === 'owner'),
    ...found.filter(({ role }) => role !== 'owner'),
  ];
}
