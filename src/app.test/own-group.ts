import type { MyGroupRef } from '@/services/groups/requests/group-types';
import { addGroupConversation } from '@/state/chats';
import { upsertMyGroup } from '@/state/groups';

let groups = 0;

/** Adds a group with the signed-in identity as a member, and its conversation. */
export function addOwnGroup(role: MyGroupRef['role']) {
  groups += 1;
  const groupId = String(groups).padStart(32, '0');
  const id = addGroupConversation(groupId, 'Sailors');
  upsertMyGroup({ groupId, role, joinedAt: 1 });
  return { id, groupId };
}
