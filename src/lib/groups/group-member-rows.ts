import { bodyOf } from '@/lib/did';
import type { GroupMember } from '@/services/groups/requests/group-types';

/** The owner first, then the others as they are stored. The search looks for parts of a DID. */
export function groupMemberRows(members: readonly GroupMember[], search: string): GroupMember[] {
  const wanted = search.trim().toLowerCase();
  const found = members.filter(
    ({ status, memberRef }) => status === 'active' && bodyOf(memberRef).includes(wanted),
  );
  return [
    ...found.filter(({ role }) => role === 'owner'),
    ...found.filter(({ role }) => role !== 'owner'),
  ];
}
