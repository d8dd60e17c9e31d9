import { hexToBytes } from '@noble/hashes/utils.js';
import { serverTimeNow } from '@/core/server-clock';
import type { Did } from '@/lib/did';
import { GROUP_NAME_MAX } from '@/lib/groups/group-name';
import { receivedName } from '@/lib/received-name';
import { receivedInteger } from '@/lib/received-values';
import { receivedAvatar } from '@/services/avatar/avatar-ref';
import type { DeviceSession } from '@/services/e2ee/device-record';
import { groupAddr } from '@/services/relay/addresses';
import { receivedVersion } from '@/services/store/received-version';
import { wireProof } from '@/services/store/signed-request';
import { resolveStoreForGroup } from '@/services/store/store-route';
import type { GroupInfo, GroupMembership, GroupRole, MemberStatus } from './group-types';

// Translates the stores' JSON about groups. Numbers of 64 bits are decimal texts there.

const MAX_REVISION = 2n ** 64n - 1n;

export interface WireMembership {
  memberDid?: string;
  role?: string;
  joinedEpoch?: string;
  source?: string;
  status?: string;
  muteUntil?: string;
}

export interface WireGroupInfo {
  name?: string;
  avatarUrl?: string;
  keyEpoch?: string;
  inviteVer?: number;
  status?: string;
  descriptionEnc?: string;
  announcementEnc?: string;
  muteAllUntil?: string;
  metaVersion?: string;
}

/** The address of the store that keeps the group. */
export const groupBase = (groupId: string): Promise<string> =>
  resolveStoreForGroup(groupAddr(hexToBytes(groupId)));

/** Signs a request with the present time, so that it can't be used again later. */
export function proofNow(session: DeviceSession, form: (time: number) => Uint8Array) {
  const now = serverTimeNow();
  return wireProof(session, now, form(now));
}

export const roleFromWire = (role = ''): GroupRole => (role.includes('OWNER') ? 'owner' : 'member');

export const wireRole = (role: GroupRole): string => `MEMBER_ROLE_${role.toUpperCase()}`;

export function statusFromWire(status = ''): MemberStatus {
  if (status.includes('REMOVED')) return 'removed';
  return status.includes('LEFT') ? 'left' : 'active';
}

export const isDissolved = (status = ''): boolean => status.includes('DISSOLVED');

export const toGroupInfo = (group: WireGroupInfo): GroupInfo => ({
  // Even a stranger may have named the group, and a long name would slow down the list of chats.
  name: receivedName(group.name, GROUP_NAME_MAX) ?? '',
  avatarRef: receivedAvatar(group.avatarUrl),
  keyEpoch: receivedInteger(group.keyEpoch) ?? 0,
  inviteVer: receivedInteger(group.inviteVer) ?? 0,
  dissolved: isDissolved(group.status) || undefined,
  descriptionEnc: group.descriptionEnc || undefined,
  announcementEnc: group.announcementEnc || undefined,
  muteAllUntil: receivedInteger(group.muteAllUntil) ?? 0,
  metaVersion: receivedVersion(group.metaVersion),
});

/**
 * Uses the group id from the request and not the one from the answer, because a store must not
 * change other stores' groups.
 */
export const toMembership = (
  groupId: string,
  memberRef: Did,
  member: WireMembership,
): GroupMembership => ({
  groupId,
  memberRef,
  role: roleFromWire(member.role),
  joinedEpoch: receivedInteger(member.joinedEpoch) ?? 0,
  source: member.source || undefined,
  status: statusFromWire(member.status),
  muteUntil: receivedInteger(member.muteUntil) ?? 0,
});

/**
 * Reads the revision of a group's members, and returns it without leading zeros. Undefined unless
 * it is above 0 and fits 64 bits.
 */
export function parseMembersRevision(value: unknown): string | undefined {
  if (typeof value !== 'string' || !/^\d{1,20}$/.test(value)) return undefined;
  const revision = BigInt(value);
  return revision >= 1n && revision <= MAX_REVISION ? `${revision}` : undefined;
}
