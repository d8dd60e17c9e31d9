import type { Conversation } from '@/services/chat/chat-records';

type Kind = Conversation['kind'];

export interface GroupCapabilities {
  meeting: boolean;
  memberList: boolean;
  addMember: boolean;
  /** Whether the owner can require that new members are approved. */
  joinApproval: boolean;
  /** Who may invite others by the group's link. */
  inviteLink: 'all' | 'owner';
}

const NOTHING = { meeting: false, memberList: false, addMember: false, joinApproval: false };

/**
 * What a group's page offers. Members of a private group must not learn who the others are, so it
 * lacks the list of members, for example.
 */
export const groupCapabilities = (kind: Kind): GroupCapabilities =>
  kind === 'privacy'
    ? { ...NOTHING, inviteLink: 'owner' }
    : { meeting: true, memberList: true, addMember: true, joinApproval: true, inviteLink: 'all' };

export const canSeeInviteLink = (capabilities: GroupCapabilities, isOwner: boolean): boolean =>
  capabilities.inviteLink === 'all' || isOwner;

export type GroupInfoRowKey =
  'members' | 'addMember' | 'inviteLink' | 'media' | 'desc' | 'announce';

/**
 * The rows of the group's page, from top to bottom. Former members still get those for media,
 * description and announcement.
 */
export function groupInfoRows(
  kind: Kind,
  { isMember, isOwner }: { isMember: boolean; isOwner: boolean },
): GroupInfoRowKey[] {
  const capabilities = groupCapabilities(kind);
  const isOffered: Record<GroupInfoRowKey, boolean> = {
    members: isMember,
    addMember: isOwner && capabilities.addMember,
    inviteLink: isMember && canSeeInviteLink(capabilities, isOwner),
    media: true,
    desc: true,
    announce: true,
  };
  return (Object.keys(isOffered) as GroupInfoRowKey[]).filter((row) => isOffered[row]);
}
