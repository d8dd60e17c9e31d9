import { canonicalDid, type Did } from '@/lib/did';
import { NOBODY } from '@/lib/received-values';
import { writeAnnouncement } from '@/services/groups/announcements/announcement-service';
import { getAnnouncement } from '@/services/groups/announcements/announcement-state';
import { submitGroupForm } from '@/services/groups/group-form';
import { parseGroupInvite } from '@/services/groups/group-invite-qr';
import {
  addMembers,
  removeMember,
  removePrivateMember,
  resolveApplication,
} from '@/services/groups/group-ui-commands';
import { completeGroupInviteJoin } from '@/services/groups/invites/group-invite-join';
import { loadGroupInvite } from '@/services/groups/invites/group-invite-loader';
import { heldGroupKeys } from '@/services/groups/keys/group-keyring';
import { newGroupId } from '@/services/groups/normal/group-id';
import * as normal from '@/services/groups/normal/normal-group-service';
import { getGk } from '@/services/groups/privacy/privacy-gk';
import * as privacy from '@/services/groups/privacy/privacy-group-service';
import { parsePrivacyInvite } from '@/services/groups/privacy/privacy-invite-link';
import type { MemberStatus } from '@/services/groups/requests/group-types';
import { getPrivacyRoster } from '@/services/groups/requests/privacy-group-roster';
import { watchVisibleGroup } from '@/services/groups/visible-group-refresh';
import { currentIdentity } from '@/state/accounts';
import * as chats from '@/state/chats';
import * as groups from '@/state/groups';

// The commands in this file do what the group screens do. Texts in a group are sent with those in
// `chats.ts`, which accept a group's id instead of a peer.

interface MemberLike {
  status: MemberStatus;
}

const isActive = ({ status }: MemberLike): boolean => status === 'active';

const isPrivate = async (groupId: string): Promise<boolean> => !!(await getGk(self(), groupId));

const self = (): Did => currentIdentity() ?? NOBODY;

/** Creates a group and returns its id. */
export async function makeGroup(name: string, memberDids: Did[] = []): Promise<string> {
  const groupId = newGroupId();
  await submitGroupForm({ isPrivate: false, ownerDid: self(), name, groupId, memberDids });
  return groupId;
}

export async function makePrivateGroup(name: string): Promise<string> {
  const groupId = newGroupId();
  await submitGroupForm({ isPrivate: true, ownerDid: self(), name, groupId });
  return groupId;
}

function nameOf(groupId: string): string {
  const conversation = chats.getConversations().find((one) => one.groupId === groupId);
  return conversation ? chats.displayName(conversation) : '';
}

/** Returns the link by which people join. */
export async function inviteTo(groupId: string): Promise<string> {
  const name = nameOf(groupId);
  const request = { groupId, selfDid: self(), isPrivate: await isPrivate(groupId), name };
  return (await loadGroupInvite(request, new AbortController().signal)).link;
}

/** Joins a group and returns its id. */
export async function joinGroup(link: string): Promise<string> {
  const invite = parsePrivacyInvite(link);
  const { gid: groupId = '', ver } = invite ?? parseGroupInvite(link) ?? {};
  const request = { groupId, ver: Number(ver), selfDid: self(), ...(invite && { link }) };
  await completeGroupInviteJoin(request);
  return groupId;
}

export const applyToGroup = (groupId: string, ver: number) => normal.applyToJoin(groupId, ver);

export const groupApplications = normal.listGroupApplications;

export const letIntoGroup = (groupId: string, did: Did): Promise<void> =>
  resolveApplication(groupId, did, true);

export const addToGroup = (groupId: string, ...dids: Did[]): Promise<void> =>
  addMembers(groupId, dids);

/** Removes a member, given by DID or, in a private group, by signing key. */
export async function removeFromGroup(groupId: string, member: string): Promise<void> {
  if (await isPrivate(groupId)) {
    await removePrivateMember({ groupId, selfDid: self(), name: nameOf(groupId) }, member);
  } else {
    await removeMember(groupId, canonicalDid(member));
  }
}

/** Opens the group's chat for a moment, which makes the phone check the group's state. */
export const glanceAtGroup = async (groupId: string): Promise<void> =>
  watchVisibleGroup(groupId, await isPrivate(groupId), self())();

export const muteGroup = normal.setGroupMuteAll;
export const muteInGroup = normal.setGroupMuteMember;

export async function describeGroup(
  groupId: string,
  changes: { name?: string; avatarRef?: string; confirmJoin?: boolean },
): Promise<void> {
  if (await isPrivate(groupId)) await privacy.updatePrivacyGroupMeta(self(), groupId, changes);
  else await normal.updateGroupMeta(groupId, changes);
}

export async function leaveGroup(groupId: string): Promise<void> {
  if (await isPrivate(groupId)) await privacy.leavePrivacyGroupFlow(self(), groupId);
  else await normal.leaveGroup(groupId, self());
}

export async function dissolveGroup(groupId: string): Promise<void> {
  if (await isPrivate(groupId)) await privacy.dissolvePrivacyGroupFlow(self(), groupId);
  else await normal.dissolveGroup(groupId, self());
}

export const announce = async (groupId: string, text: string): Promise<void> =>
  writeAnnouncement({ selfDid: self(), groupId, isPrivacy: await isPrivate(groupId), text });

export const announcement = (groupId: string) => getAnnouncement(groupId)?.plain?.text;

/** Asks the store for the members. Returns DIDs or, for a private group, signing keys. */
export async function groupMembers(groupId: string): Promise<string[]> {
  const identity = await getGk(self(), groupId);
  if (identity) {
    const { members } = await getPrivacyRoster(groupId, identity);
    return members.filter(isActive).map(({ signPub }) => signPub);
  }
  await normal.refreshGroupState(groupId, self());
  return groups
    .getGroupMembers(groupId)
    .filter(isActive)
    .map(({ memberRef }) => memberRef);
}

/** How many members the phone shows for a private group. */
export const shownCount = groups.getPrivateCount;

/**
 * The group's keys on this phone and, for a private group, the keys that this user has as a member.
 */
export const groupSecrets = async (groupId: string) => ({
  keys: await heldGroupKeys(self(), groupId),
  identity: await getGk(self(), groupId),
});

/** The groups that this phone knows. */
export const myGroups = groups.allMyGroups;
