import type { Did } from '@/lib/did';
import { CodedError } from '@/lib/errors';
import { createListReader } from '@/lib/list-reader';
import type { GroupKind } from '@/services/groups/keys/group-key-chain';
import { b64ToHex, hexToB64 } from '@/services/store/bytes';
import { postSignedRead, postStore, requireSession } from '@/services/store/signed-request';
import { resolveStoreForDid } from '@/services/store/store-route';
import { wireDid } from '@/services/store/wire-did';
import { groupCanon } from './group-canon';
import type { GroupRole, MyGroupIndexEntry } from './group-types';
import { proofNow, roleFromWire, wireRole } from './group-wire';

// The requests in this file read and change the list of all groups of an identity, normal and
// private. The identity's own store keeps it, and the identity's devices find their groups by it.

const readPages = createListReader(() => new CodedError('ERR_INCOMPLETE_GROUP_LIST'));

interface MyGroup {
  ownerDid: Did;
  groupId: string;
  role: GroupRole;
  /** If missing, the store keeps the present value. */
  joinedAt?: number;
  muted?: boolean;
}

export async function upsertMyGroupRef({
  ownerDid,
  groupId,
  role,
  joinedAt,
  muted,
}: MyGroup): Promise<{ ok: true }> {
  const session = await requireSession();
  await postStore('myGroup.upsert', await resolveStoreForDid(ownerDid), '/v1/my-groups/upsert', {
    normal: {
      ownerDid: wireDid(ownerDid),
      groupId: hexToB64(groupId),
      role: wireRole(role),
      ...(joinedAt && { joinedAt: `${joinedAt}` }),
      ...(muted && { muted }),
    },
    ...proofNow(session, (time) => groupCanon.myUpsert(ownerDid, groupId, time)),
  });
  return { ok: true };
}

interface MyGroupDeletion {
  ownerDid: Did;
  groupId: string;
  groupType: GroupKind;
  /** The revision that the caller knows of the group's entry in the identity's list of groups. */
  expectRev: string;
}

/**
 * Removes a group from the identity's list. Returns false if the entry doesn't have the revision
 * `expectRev`, or doesn't exist any more.
 */
export async function deleteMyGroupRef({
  ownerDid,
  groupId,
  groupType,
  expectRev,
}: MyGroupDeletion): Promise<boolean> {
  const session = await requireSession();
  const form = (time: number) => groupCanon.myDelete(ownerDid, groupId, groupType, expectRev, time);
  const { deleted } = await postStore<{ deleted: boolean }>(
    'myGroup.delete',
    await resolveStoreForDid(ownerDid),
    '/v1/my-groups/delete',
    {
      ownerDid: wireDid(ownerDid),
      groupId: hexToB64(groupId),
      groupType: `GROUP_TYPE_${groupType.toUpperCase()}`,
      expectRev,
      ...proofNow(session, form),
    },
  );
  return deleted === true;
}

interface WireMyGroup {
  groupId?: string;
  role?: string;
  joinedAt?: string;
  muted?: boolean;
  rev?: string;
}

interface IndexPage {
  normal: WireMyGroup[];
  /** The user's private groups, which `my-privacy-group-requests` reads. */
  privacy: object[];
  nextCursor: string;
}

/** Rejects if a page is missing, because groups missing in the list would be deleted. */
export async function readIndexPages(ownerDid: Did): Promise<Partial<IndexPage>[]> {
  const session = await requireSession();
  const baseUrl = await resolveStoreForDid(ownerDid);
  return readPages(ownerDid, async (cursor) => {
    const page = await postSignedRead<IndexPage>(
      'myGroup.list',
      baseUrl,
      '/v1/my-groups/list',
      () => ({
        ownerDid: wireDid(ownerDid),
        ...(cursor && { cursor }),
        ...proofNow(session, (time) => groupCanon.myList(ownerDid, time)),
      }),
    );
    return { entries: [page], nextCursor: page.nextCursor };
  });
}

/** Fetches the identity's list of groups from its store, without the private ones. */
export async function listMyGroups(ownerDid: Did): Promise<MyGroupIndexEntry[]> {
  const pages = await readIndexPages(ownerDid);
  return pages.flatMap(({ normal = [] }) => normal.map(entryFrom));
}

const entryFrom = ({ groupId, role, joinedAt, muted, rev }: WireMyGroup): MyGroupIndexEntry => ({
  groupId: b64ToHex(groupId ?? ''),
  role: roleFromWire(role),
  joinedAt: Number(joinedAt ?? 0),
  muted: !!muted || undefined,
  rev: rev || '0',
});
