import type { GroupIdentity } from '@/services/crypto';
import { b64ToHex, bytesToB64, hexToB64 } from '@/services/store/bytes';
import { postStore } from '@/services/store/signed-request';
import type { InviteToken, MemberStatus, PrivacyGroupRecord } from './group-types';
import { groupBase, statusFromWire, toGroupInfo, type WireGroupInfo } from './group-wire';
import { noteStoreEpoch } from './known-epochs';
import { privacyCanon } from './privacy-group-canon';
import { memberProof, ownerProof } from './privacy-group-proof';

// All requests in this file go to the stores of private groups, which must not learn the members'
// DIDs. So members sign with keys that they have for one group only, and a request must not contain
// anything about the device or the identity.

const REMOVE = 2;

interface NewGroup {
  groupId: string;
  ownerGk: GroupIdentity;
  name: string;
  memberCap: number;
  avatarUrl?: string | undefined;
}

/** Creates a private group at its store. Its first invite doesn't expire. */
export async function createPrivacyGroup({
  groupId,
  ownerGk,
  name,
  memberCap,
  avatarUrl,
}: NewGroup): Promise<{ groupId: string; groupAddr: string }> {
  const owner = ownerGk.sign.publicKey;
  const created = await postStore<{ groupId: string; groupAddr: string }>(
    'privacyGroup.create',
    await groupBase(groupId),
    '/v1/privacy-groups/create',
    {
      group: {
        groupId: hexToB64(groupId),
        ownerAnon: bytesToB64(owner),
        name,
        memberCap,
        inviteVer: 1,
        ...(avatarUrl && { avatarUrl }),
      },
      originalExpiry: '0',
      ...ownerProof(ownerGk, (time) => privacyCanon.create(groupId, owner, 1, 0, time)),
    },
  );
  return {
    groupId: created.groupId ? b64ToHex(created.groupId) : groupId,
    groupAddr: b64ToHex(created.groupAddr ?? ''),
  };
}

/**
 * Joins a private group. The invite's token has the owner's signature, which allows anybody to
 * join.
 */
export async function registerAnonMember(
  groupId: string,
  { sign, box }: GroupIdentity,
  { ver, expiry, ownerSig }: InviteToken,
): Promise<{ pseudonym: string }> {
  const { pseudonym = '' } = await postStore<{ pseudonym: string }>(
    'privacyGroup.register',
    await groupBase(groupId),
    '/v1/privacy-groups/members/register',
    {
      groupId: hexToB64(groupId),
      signPub: bytesToB64(sign.publicKey),
      boxPub: bytesToB64(box.publicKey),
      inviteToken: {
        groupId: hexToB64(groupId),
        ver,
        ...(expiry > 0 && { expiry: `${expiry}` }),
        ownerSig,
      },
    },
  );
  return { pseudonym: b64ToHex(pseudonym) };
}

export const removePrivacyMember = (
  groupId: string,
  member: Uint8Array,
  owner: GroupIdentity,
): Promise<{ updatedEpoch: number }> =>
  changeEpoch('privacyGroup.memberUpdate', groupId, '/v1/privacy-groups/members/update', {
    targetSignPub: bytesToB64(member),
    op: 'MEMBERSHIP_OP_REMOVE',
    ...ownerProof(owner, (time) => privacyCanon.memberUpdate(groupId, member, REMOVE, time)),
  });

/**
 * Asks the store to begin a new epoch after `keyEpoch`. If the `updatedEpoch` in its answer isn't
 * higher than that, it hasn't begun one.
 */
export const rekeyPrivacyGroup = (
  groupId: string,
  keyEpoch: number,
  owner: GroupIdentity,
): Promise<{ updatedEpoch: number }> =>
  changeEpoch('privacyGroup.rekey', groupId, '/v1/privacy-groups/members/update', {
    op: 'MEMBERSHIP_OP_REKEY',
    keyEpoch: `${keyEpoch}`,
    ...ownerProof(owner, (time) => privacyCanon.rekey(groupId, time)),
  });

export const leavePrivacyGroup = (
  groupId: string,
  member: GroupIdentity,
): Promise<{ updatedEpoch: number }> =>
  changeEpoch('privacyGroup.leave', groupId, '/v1/privacy-groups/leave', {
    signPub: bytesToB64(member.sign.publicKey),
    ...memberProof(member, (time) => privacyCanon.leave(groupId, time)),
  });

async function changeEpoch(
  label: string,
  groupId: string,
  path: string,
  change: object,
): Promise<{ updatedEpoch: number }> {
  const { updatedEpoch } = await postStore<{ updatedEpoch: string }>(
    label,
    await groupBase(groupId),
    path,
    { groupId: hexToB64(groupId), ...change },
  );
  return { updatedEpoch: Number(updatedEpoch ?? 0) };
}

export async function dissolvePrivacyGroup(groupId: string, owner: GroupIdentity): Promise<void> {
  await postStore(
    'privacyGroup.dissolve',
    await groupBase(groupId),
    '/v1/privacy-groups/dissolve',
    {
      groupId: hexToB64(groupId),
      ...ownerProof(owner, (time) => privacyCanon.dissolve(groupId, time)),
    },
  );
}

/**
 * Asks the store whether `signPub` is the signing key of a present or former member. `keyEpoch` in
 * the answer is the group's present epoch. If `exists` is false, `status` means nothing.
 */
export async function checkPrivacyMember(
  groupId: string,
  signPub: Uint8Array,
): Promise<{ exists: boolean; status: MemberStatus; keyEpoch: number }> {
  const { exists, status, keyEpoch } = await postStore<{
    exists: boolean;
    status: string;
    keyEpoch: string;
  }>('privacyGroup.memberCheck', await groupBase(groupId), '/v1/privacy-groups/members/check', {
    groupId: hexToB64(groupId),
    signPub: bytesToB64(signPub),
  });
  const epoch = Number(keyEpoch ?? 0);
  noteStoreEpoch(groupId, epoch);
  return { exists: exists === true, status: statusFromWire(status), keyEpoch: epoch };
}

/** Null if the store doesn't know the group. */
export async function getPrivacyGroup(groupId: string): Promise<PrivacyGroupRecord | null> {
  const { found, group } = await postStore<{
    found: boolean;
    group: WireGroupInfo & { ownerAnon?: string };
  }>('privacyGroup.get', await groupBase(groupId), '/v1/privacy-groups/get', {
    groupId: hexToB64(groupId),
  });
  if (found !== true || !group) return null;
  const { ownerAnon } = group;
  const info = toGroupInfo(group);
  noteStoreEpoch(groupId, info.keyEpoch);
  return { ...info, ownerAnon: ownerAnon ? b64ToHex(ownerAnon) : undefined };
}

interface GroupUpdate {
  groupId: string;
  name: string;
  /**
   * If an update comes without the picture or without one of the encrypted texts, the store deletes
   * the old one.
   */
  avatarUrl?: string | undefined;
  descriptionEnc?: string | undefined;
  announcementEnc?: string | undefined;
  metaVersion?: number;
}

export async function updatePrivacyGroup(
  { groupId, name, avatarUrl = '', descriptionEnc, announcementEnc, metaVersion }: GroupUpdate,
  owner: GroupIdentity,
): Promise<{ ok: true }> {
  await postStore('privacyGroup.update', await groupBase(groupId), '/v1/privacy-groups/update', {
    groupId: hexToB64(groupId),
    name,
    avatarUrl,
    ...(descriptionEnc && { descriptionEnc }),
    ...(announcementEnc && { announcementEnc }),
    ...(metaVersion && { metaVersion: `${metaVersion}` }),
    ...ownerProof(owner, (time) => privacyCanon.update(groupId, time)),
  });
  return { ok: true };
}
