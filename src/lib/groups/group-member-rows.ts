import { bodyOf, type Did } from '@/lib/did';
import type { GroupMember } from '@/services/groups/requests/group-types';

/**
 * The owner first, then the others as they are stored. The search looks for parts of the shown name or
 * of the DID; without one nobody's name is asked for.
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
