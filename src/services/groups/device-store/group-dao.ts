import type { Did } from '@/lib/did';
import { receivedDid } from '@/lib/received-values';
import type { GroupMember, MyGroupRef } from '@/services/groups/requests/group-types';
import { dbWrite } from '@/state/db/account-db';
import type { AccountDb } from '@/state/db/create-account-db';

/** How many members are written in one statement. */
const CHUNK = 100;

interface MyGroupRow {
  group_id: string;
  role: MyGroupRef['role'] | null;
  joined_at: number | null;
  muted: number | null;
}

interface MemberRow {
  group_id: string;
  member_ref: string;
  role: GroupMember['role'] | null;
  joined_epoch: number | null;
  status: GroupMember['status'] | null;
  mute_until: number;
}

export type GroupDao = ReturnType<typeof createGroupDao>;

interface GroupDaoPorts {
  dbWrite<T>(task: () => Promise<T>): Promise<T>;
}

/** The groups in the identity's database. Reads wait for earlier writes, so they see them all. */
export function createGroupDao({ dbWrite }: GroupDaoPorts) {
  return {
    loadMyGroups: (db: AccountDb): Promise<MyGroupRef[]> =>
      dbWrite(async () => {
        const rows = await db.getAllAsync<MyGroupRow>('SELECT * FROM my_group_ref');
        return rows.map(groupOf);
      }),

    loadDissolvedGroupIds: (db: AccountDb): Promise<string[]> =>
      dbWrite(async () => {
        const sql = 'SELECT group_id FROM local_group_dissolution';
        const rows = await db.getAllAsync<Pick<MyGroupRow, 'group_id'>>(sql);
        return rows.map((row) => row.group_id);
      }),

    /** The members of all groups in the list, in one query, because the start waits for them. */
    loadMembers: (db: AccountDb): Promise<GroupMember[]> =>
      dbWrite(async () => {
        const sql = `SELECT * FROM group_member
          WHERE group_id IN (SELECT group_id FROM my_group_ref)`;
        return membersIn(await db.getAllAsync<MemberRow>(sql));
      }),

    upsertMyGroup: (db: AccountDb, group: MyGroupRef): Promise<void> =>
      dbWrite(async () => {
        await db.runAsync(
          `INSERT INTO my_group_ref (group_id, role, joined_at, muted) VALUES (?, ?, ?, ?)
           ON CONFLICT (group_id) DO UPDATE SET
             role = excluded.role, joined_at = excluded.joined_at, muted = excluded.muted`,
          [group.groupId, group.role, group.joinedAt, Number(group.muted ?? false)],
        );
      }),

    /**
     * Removes a group from the list. Its members stay in the database. A group that was dissolved
     * is remembered as dissolved.
     */
    removeMyGroup: (db: AccountDb, groupId: string, isDissolved = false): Promise<void> =>
      dbWrite(async () => {
        // When this row is inserted, a database trigger removes the group from `my_group_ref`.
        const dissolve = `INSERT OR IGNORE INTO local_group_dissolution
          SELECT group_id FROM my_group_ref WHERE group_id = ?`;
        const remove = 'DELETE FROM my_group_ref WHERE group_id = ?';
        await db.runAsync(isDissolved ? dissolve : remove, [groupId]);
      }),

    /** Writes only the differences, in one transaction. */
    async replaceGroupMembers(
      db: AccountDb,
      groupId: string,
      members: readonly GroupMember[],
    ): Promise<void> {
      const refs = new Set(members.map(({ memberRef }) => memberRef));
      const isForeign = members.some((member) => member.groupId !== groupId);
      if (isForeign || refs.size < members.length) throw new Error('Invalid complete group roster');
      await dbWrite(async () => {
        const before = new Map(
          (await membersOf(db, groupId)).map((member) => [member.memberRef, member]),
        );
        const gone = [...before.keys()].filter((ref) => !refs.has(ref));
        const changed = members.filter((member) => !isSame(member, before.get(member.memberRef)));
        if (gone.length + changed.length === 0) return;
        await db.withTransactionAsync(async () => {
          for (const chunk of chunksOf(gone)) await removeMembers(db, groupId, chunk);
          for (const chunk of chunksOf(changed)) await upsertMembers(db, chunk);
        });
      });
    },

    upsertGroupMember: (db: AccountDb, member: GroupMember): Promise<void> =>
      dbWrite(() => upsertMembers(db, [member])),

    removeGroupMember: (db: AccountDb, groupId: string, memberRef: Did): Promise<void> =>
      dbWrite(() => removeMembers(db, groupId, [memberRef])),
  };
}

async function membersOf(db: AccountDb, groupId: string): Promise<GroupMember[]> {
  const sql = 'SELECT * FROM group_member WHERE group_id = ?';
  return membersIn(await db.getAllAsync<MemberRow>(sql, [groupId]));
}

async function removeMembers(db: AccountDb, groupId: string, refs: readonly Did[]) {
  const places = refs.map(() => '?').join(', ');
  await db.runAsync(`DELETE FROM group_member WHERE group_id = ? AND member_ref IN (${places})`, [
    groupId,
    ...refs,
  ]);
}

async function upsertMembers(db: AccountDb, members: readonly GroupMember[]): Promise<void> {
  await db.runAsync(
    `INSERT INTO group_member (group_id, member_ref, role, joined_epoch, status, mute_until)
     VALUES ${members.map(() => '(?, ?, ?, ?, ?, ?)').join(', ')}
     ON CONFLICT (group_id, member_ref) DO UPDATE SET
       role = excluded.role, joined_epoch = excluded.joined_epoch,
       status = excluded.status, mute_until = excluded.mute_until`,
    members.flatMap(({ groupId, memberRef, role, joinedEpoch, status, muteUntil = 0 }) => [
      ...[groupId, memberRef, role],
      ...[joinedEpoch, status, muteUntil],
    ]),
  );
}

const groupOf = (row: MyGroupRow): MyGroupRef => ({
  groupId: row.group_id,
  role: row.role ?? 'member',
  joinedAt: row.joined_at ?? 0,
  muted: Boolean(row.muted),
});

const membersIn = (rows: readonly MemberRow[]): GroupMember[] =>
  rows.flatMap((row) => {
    const memberRef = receivedDid(row.member_ref);
    return memberRef
      ? {
          groupId: row.group_id,
          memberRef,
          role: row.role ?? 'member',
          joinedEpoch: row.joined_epoch ?? 0,
          status: row.status ?? 'active',
          muteUntil: row.mute_until,
        }
      : [];
  });

/** Whether all fields of the two members are equal. */
export const isSame = (a: GroupMember, b: GroupMember | undefined): boolean =>
  a.groupId === b?.groupId &&
  a.memberRef === b.memberRef &&
  a.role === b.role &&
  a.joinedEpoch === b.joinedEpoch &&
  a.status === b.status &&
  (a.muteUntil ?? 0) === (b.muteUntil ?? 0);

function chunksOf<T>(items: readonly T[]): T[][] {
  const count = Math.ceil(items.length / CHUNK);
  return Array.from({ length: count }, (_, index) =>
    items.slice(index * CHUNK, (index + 1) * CHUNK),
  );
}

export const {
  loadMyGroups,
  loadDissolvedGroupIds,
  loadMembers,
  upsertMyGroup,
  removeMyGroup,
  replaceGroupMembers,
  upsertGroupMember,
  removeGroupMember,
} = createGroupDao({ dbWrite });
