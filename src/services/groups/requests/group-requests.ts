import { canonicalDid, type Did } from '@/lib/did';
import { receivedInteger } from '@/lib/received-values';
import { inBackgroundLane } from '@/services/store/background-lane';
import { b64ToHex, hexToB64 } from '@/services/store/bytes';
import { postSignedRead, postStore, requireSession } from '@/services/store/signed-request';
import { wireDid } from '@/services/store/wire-did';
import { groupCanon, type MembershipOp } from './group-canon';
import type { GroupMembership, GroupRecord, GroupRole, MemberStatus } from './group-types';
import {
  groupBase,
  proofNow,
  statusFromWire,
  toGroupInfo,
  toMembership,
  type WireGroupInfo,
  type WireMembership,
  wireRole,
} from './group-wire';
import { noteStoreEpoch } from './known-epochs';

// Requests about groups whose members know each other by DID.

interface NewGroup {
  groupId: string;
  ownerDid: Did;
  name: string;
  memberCap: number;
  confirmJoin?: boolean;
  avatarUrl?: string;
  initialMemberDids: readonly Did[];
}

export async function createGroup({
  groupId,
  ownerDid,
  name,
  memberCap,
  confirmJoin,
  avatarUrl,
  initialMemberDids,
}: NewGroup): Promise<{ groupId: string; groupAddr: string }> {
  const session = await requireSession();
  const created = await postStore<{ groupId: string; groupAddr: string }>(
    'group.create',
    await groupBase(groupId),
    '/v1/groups/create',
    {
      group: {
        groupId: hexToB64(groupId),
        type: 'GROUP_TYPE_NORMAL',
        ownerDid: wireDid(ownerDid),
        name,
        memberCap,
        ...(confirmJoin && { confirmJoin }),
        ...(avatarUrl && { avatarUrl }),
      },
      initialMembers: initialMemberDids.map(wireDid),
      ...proofNow(session, (time) => groupCanon.create(groupId, ownerDid, time)),
    },
  );
  return {
    groupId: created.groupId ? b64ToHex(created.groupId) : groupId,
    groupAddr: b64ToHex(created.groupAddr ?? ''),
  };
}

interface WireGroup extends WireGroupInfo {
  ownerDid?: string;
  memberCap?: number;
  confirmJoin?: boolean;
}

/**
 * Null if the store doesn't know the group. Fails if its answer names no owner. With `foreground`,
 * the request doesn't wait for those that run in the background.
 */
export async function getGroup(
  groupId: string,
  { foreground = false } = {},
): Promise<GroupRecord | null> {
  const baseUrl = await groupBase(groupId);
  const read = () =>
    postStore<{ found: boolean; group: WireGroup }>('group.get', baseUrl, '/v1/groups/get', {
      groupId: hexToB64(groupId),
    });
  const { found, group } = await (foreground ? read() : inBackgroundLane(baseUrl, read));
  if (found !== true || !group) return null;
  const record = recordFrom(groupId, group);
  noteStoreEpoch(groupId, record.keyEpoch);
  return record;
}

const recordFrom = (groupId: string, group: WireGroup): GroupRecord => ({
  ...toGroupInfo(group),
  groupId,
  ownerDid: canonicalDid(b64ToHex(group.ownerDid ?? '')),
  memberCap: receivedInteger(group.memberCap) ?? 0,
  confirmJoin: group.confirmJoin === true || undefined,
});

interface GroupUpdate {
  groupId: string;
  /** The group's new name. An empty text removes the old one. */
  name?: string;
  avatarUrl?: string;
  /** Whether the owner has to accept new members. False if missing. */
  confirmJoin?: boolean;
  /** If a request lacks one of the encrypted texts, the store deletes that text. */
  descriptionEnc?: string;
  announcementEnc?: string;
  metaVersion?: number;
}

export async function updateGroup({
  groupId,
  name,
  avatarUrl,
  confirmJoin = false,
  descriptionEnc,
  announcementEnc,
  metaVersion,
}: GroupUpdate): Promise<{ ok: true }> {
  const session = await requireSession();
  await postStore('group.update', await groupBase(groupId), '/v1/groups/update', {
    groupId: hexToB64(groupId),
    ...(name !== undefined && { name }),
    ...(avatarUrl !== undefined && { avatarUrl }),
    confirmJoin,
    ...(descriptionEnc && { descriptionEnc }),
    ...(announcementEnc && { announcementEnc }),
    ...(metaVersion && { metaVersion: `${metaVersion}` }),
    ...proofNow(session, (time) => groupCanon.update(groupId, confirmJoin, time)),
  });
  return { ok: true };
}

export async function checkGroupMember(
  groupId: string,
  did: Did,
): Promise<{ isMember: boolean; status: MemberStatus }> {
  const { isMember, status } = await postStore<{ isMember: boolean; status: string }>(
    'group.memberCheck',
    await groupBase(groupId),
    '/v1/groups/members/check',
    { groupId: hexToB64(groupId), memberDid: wireDid(did) },
  );
  return { isMember: isMember === true, status: statusFromWire(status) };
}

/** Null if the DID has never belonged to the group. */
export async function getMembership(groupId: string, member: Did): Promise<GroupMembership | null> {
  const session = await requireSession();
  const { found, membership } = await postSignedRead<{
    found: boolean;
    membership: WireMembership;
  }>('group.memberGet', await groupBase(groupId), '/v1/groups/members/get', () => ({
    groupId: hexToB64(groupId),
    memberDid: wireDid(member),
    ...proofNow(session, (time) => groupCanon.memberGet(groupId, member, time)),
  }));
  return found === true && membership ? toMembership(groupId, member, membership) : null;
}

/** Adds or removes a member, or changes their role. Returns the group's key epoch after that. */
export async function updateMembership(
  groupId: string,
  member: Did,
  op: MembershipOp,
  role?: GroupRole,
): Promise<{ updatedEpoch: number }> {
  const session = await requireSession();
  const { updatedEpoch } = await postStore<{ updatedEpoch: string }>(
    'group.memberUpdate',
    await groupBase(groupId),
    '/v1/groups/members/update',
    {
      groupId: hexToB64(groupId),
      memberDid: wireDid(member),
      op: `MEMBERSHIP_OP_${op.toUpperCase()}`,
      ...(role && { role: wireRole(role) }),
      ...proofNow(session, (time) => groupCanon.memberUpdate(groupId, member, op, role, time)),
    },
  );
  return { updatedEpoch: Number(updatedEpoch ?? 0) };
}

/** Begins a new epoch. The caller has to make its key. */
export async function rekeyGroup(groupId: string, keyEpoch: number): Promise<{ newEpoch: number }> {
  const session = await requireSession();
  const { updatedEpoch } = await postStore<{ updatedEpoch: string }>(
    'group.rekey',
    await groupBase(groupId),
    '/v1/groups/members/update',
    {
      groupId: hexToB64(groupId),
      op: 'MEMBERSHIP_OP_REKEY',
      keyEpoch,
      ...proofNow(session, (time) => groupCanon.rekey(groupId, time)),
    },
  );
  return { newEpoch: updatedEpoch ? Number(updatedEpoch) : keyEpoch + 1 };
}

/**
 * Forbids a member to write in the group until the given time, or everybody but the owner if
 * `member` is null. An `until` of 0 allows it again.
 */
export async function setGroupMute(
  groupId: string,
  member: Did | null,
  until: number,
): Promise<{ ok: true }> {
  const end = Math.max(0, Math.trunc(until));
  const session = await requireSession();
  await postStore('group.mute', await groupBase(groupId), '/v1/groups/mute/set', {
    groupId: hexToB64(groupId),
    ...(member !== null && { member: wireDid(member) }),
    until: `${end}`,
    ...proofNow(session, (time) => groupCanon.mute(groupId, member, end, time)),
  });
  return { ok: true };
}

/** `did` must be the signed-in identity. */
export async function leaveGroup(groupId: string, did: Did): Promise<{ ok: true }> {
  const session = await requireSession();
  await postStore('group.leave', await groupBase(groupId), '/v1/groups/leave', {
    groupId: hexToB64(groupId),
    ...proofNow(session, (time) => groupCanon.leave(groupId, did, time)),
  });
  return { ok: true };
}

export async function dissolveGroup(groupId: string): Promise<{ ok: true }> {
  const session = await requireSession();
  await postStore('group.dissolve', await groupBase(groupId), '/v1/groups/dissolve', {
    groupId: hexToB64(groupId),
    ...proofNow(session, (time) => groupCanon.dissolve(groupId, time)),
  });
  return { ok: true };
}
