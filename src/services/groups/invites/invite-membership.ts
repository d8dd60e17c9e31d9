import type { Did } from '@/lib/did';
import { CodedError } from '@/lib/errors';
import type { GroupIdentity } from '@/services/crypto';
import type { GroupInvitation } from './create-group-invite-join';

interface MembershipPorts {
  checkGroupMember(groupId: string, did: Did): Promise<{ isMember: boolean }>;
  getGk(did: Did, groupId: string): Promise<GroupIdentity | null>;
  amIStillMember(groupId: string, identity: GroupIdentity): Promise<boolean>;
}

/** Whether the identity is a member of the group already. Fails if the store can't be reached. */
export async function isMemberForInviteCard(
  { gid, link }: GroupInvitation,
  did: Did,
  { checkGroupMember, getGk, amIStillMember }: MembershipPorts,
): Promise<boolean> {
  if (!link) return (await checkGroupMember(gid, did)).isMember;
  const identity = await getGk(did, gid);
  return !!identity && amIStillMember(gid, identity);
}

interface InviteConversationPorts extends MembershipPorts {
  authSnapshot(): { did: Did; gen: number };
  getMyGroup(groupId: string): object | undefined;
  conversationIdForGroup(groupId: string): string | undefined;
  addGroupConversation(groupId: string, name: string, kind: 'group' | 'privacy'): string;
}

/**
 * Returns the conversation of the group that an invitation is for. Undefined if the user still has
 * to join.
 */
export async function existingInviteConversationWith(
  ports: InviteConversationPorts,
  invitation: GroupInvitation,
  did: Did,
): Promise<string | undefined> {
  const { gid, name = '', link } = invitation;
  const before = ports.authSnapshot();
  if (!did || did !== before.did) throw new CodedError('ERR_SESSION_CHANGED');
  const isMember = await isMemberForInviteCard(invitation, did, ports);
  if (ports.authSnapshot().gen !== before.gen) throw new CodedError('ERR_SESSION_CHANGED');
  // A member's device may lack the group, for example if joining was interrupted. The result is
  // then undefined, so that the user joins again.
  if (!isMember || !ports.getMyGroup(gid)) return undefined;
  return (
    ports.conversationIdForGroup(gid) ??
    ports.addGroupConversation(gid, name, link ? 'privacy' : 'group')
  );
}
