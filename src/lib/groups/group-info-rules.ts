import type { Conversation } from '@/services/chat/chat-records';

type Kind = Conversation['kind'];

export interface GroupCapabilities {
  meeting: boolean;
  memberList: boolean;
  addMember: boolean;
  /** The owner can reserve the decision who gets in. */
  joinApproval: boolean;
  /** Who may let others in by it. */
  inviteLink: 'all' | 'owner';
}

const NOTHING = { meeting: false, memberList: false, addMember: false, joinApproval: false };

/** In a private group nobody learns who the others are. */
export const groupCapabilities = (kind: Kind): GroupCapabilities =>
  kind === 'privacy'
    ? { ...NOTHING, inviteLink: 'owner' }
    : { meeting: true, memberList: true, addMember: true, joinApproval: true, inviteLink: 'all' };

export const canSeeInviteLink = (capabilities: GroupCapabilities, isOwner: boolean): boolean =>
  capabilities.inviteLink === 'all' || isOwner;

export type GroupInfoRowKey =
  'members' | 'addMember' | 'inviteLink' | 'media' | 'desc' | 'announce';

/** What there is to see and to do in a group, from the top. Former members can still read. */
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
