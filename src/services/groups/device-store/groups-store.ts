import type { Did } from '@/lib/did';
import { createSnapshot } from '@/lib/snapshot';
import { readAccountData } from '@/services/account/read-account-data';
import type { GroupMember, MyGroupRef } from '@/services/groups/requests/group-types';
import type { AccountDb } from '@/state/db/create-account-db';
import { type GroupDao, isSame } from './group-dao';
import { noteMemberCount, readMemberCounts } from './known-member-counts';
import { noteMuteAll, noteMutedMembers } from './known-mutes';
import { createStoredRosters, logWriteFailure, type Members } from './stored-rosters';

interface GroupsPorts {
  openAccountDb(did: Did): Promise<AccountDb>;
  /** Null if the identity's database isn't open. */
  getAccountDb(did: Did): AccountDb | null;
}

interface Groups {
  /** The identity that the groups belong to. */
  owner: Did | null;
  isLoading: boolean;
  list: readonly MyGroupRef[];
  members: ReadonlyMap<string, Members>;
  /** How many members the private groups have. Their `members` are empty. */
  privateCounts: ReadonlyMap<string, number>;
  /** Groups that the user can't write to for now, because this device lacks their key. */
  recovering: ReadonlySet<string>;
  dissolved: ReadonlySet<string>;
}

const NONE: Groups = {
  owner: null,
  isLoading: false,
  list: [],
  members: new Map(),
  privateCounts: new Map(),
  recovering: new Set(),
  dissolved: new Set(),
};
const NO_MEMBERS: Members = [];

export type GroupsStore = ReturnType<typeof createGroupsStore>;

/**
 * The groups of the signed-in identity. A change is visible at once and written to the database
 * afterwards. Unchanged data stays the same object, so that screens can tell by `===` what has
 * changed.
 */
export function createGroupsStore({ openAccountDb, getAccountDb }: GroupsPorts, table: GroupDao) {
  const groups = createSnapshot(NONE);
  /**
   * Until when only the owner may write in a group. The times stay in memory when another identity
   * signs in, because they are the same for all identities.
   */
  let muteAll: ReadonlyMap<string, number> = new Map();
  const rosters = createStoredRosters(table);
  let lastLoad = 0;

  const change = (part: Partial<Groups>): void => groups.set({ ...groups.get(), ...part });

  function isReady(): boolean {
    const { owner, isLoading } = groups.get();
    return owner !== null && !isLoading;
  }

  function writable(): AccountDb | null {
    const { owner, isLoading } = groups.get();
    return owner !== null && !isLoading ? getAccountDb(owner) : null;
  }

  function write(task: (db: AccountDb) => Promise<void>): void {
    const db = writable();
    if (db) task(db).catch(logWriteFailure);
  }

  const membersOf = (groupId: string): Members => groups.get().members.get(groupId) ?? NO_MEMBERS;

  function setMembers(groupId: string, members: Members): void {
    const { owner } = groups.get();
    const isAnyMuted = [...membersOf(groupId), ...members].some(({ muteUntil }) => muteUntil);
    if (owner && isAnyMuted) void noteMutedMembers(owner, groupId, members);
    change({ members: new Map(groups.get().members).set(groupId, members) });
  }

  function mark(name: 'recovering' | 'dissolved', groupId: string, isOn: boolean): void {
    const marked = groups.get()[name];
    if (marked.has(groupId) !== isOn) change({ [name]: withMark(marked, groupId, isOn) });
  }

  async function read(did: Did): Promise<Partial<Groups>> {
    const db = await openAccountDb(did);
    const [list, dissolved, everybody] = await Promise.all([
      table.loadMyGroups(db),
      table.loadDissolvedGroupIds(db),
      table.loadMembers(db),
    ]);
    const members = new Map<string, GroupMember[]>(list.map(({ groupId }) => [groupId, []]));
    for (const member of everybody) members.get(member.groupId)?.push(member);
    for (const loaded of members.values()) rosters.noteStored(loaded);
    // Private groups are among those whose members aren't stored.
    const unlisted = [...members.keys()].filter((groupId) => !members.get(groupId)?.length);
    const privateCounts = await readMemberCounts(did, unlisted);
    return { list, members, privateCounts, dissolved: new Set(dissolved) };
  }

  function clearGroupsInMemory(): void {
    lastLoad += 1;
    groups.set(NONE);
  }

  return {
    subscribeMyGroups: groups.subscribe,

    allMyGroups: (): readonly MyGroupRef[] => groups.get().list,
    getMyGroup: (groupId: string): MyGroupRef | undefined =>
      groups.get().list.find((group) => group.groupId === groupId),
    getMyGroupIds: (): string[] => groups.get().list.map(({ groupId }) => groupId),
    getGroupMembers: membersOf,
    isGroupRecovering: (groupId: string): boolean => groups.get().recovering.has(groupId),
    isGroupDissolved: (groupId: string): boolean => groups.get().dissolved.has(groupId),
    /** Until when only the owner may write in the group. 0 if the whole group isn't muted. */
    getMuteAllUntil: (groupId: string): number => muteAll.get(groupId) ?? 0,

    isMyGroupsReady: isReady,

    /**
     * How many members a private group has, as far as this device knows. If it has never been told,
     * only the user is counted. 0 until the groups are loaded.
     */
    getPrivateCount: (groupId: string): number =>
      groups.get().privateCounts.get(groupId) ?? Number(isReady()),

    /** Takes over the number of members that the server has named for a private group. */
    setPrivateCount(groupId: string, count: number): void {
      const { owner, list, privateCounts } = groups.get();
      const isListed = list.some((group) => group.groupId === groupId);
      if (!owner || !isListed || privateCounts.get(groupId) === count) return;
      change({ privateCounts: new Map(privateCounts).set(groupId, count) });
      void noteMemberCount(owner, groupId, count);
    },

    /** Whether this list of members from the server is already in memory and in the database. */
    hasGroupMembersSnapshot: (groupId: string, roster: object): boolean =>
      rosters.isSettled(roster, membersOf(groupId)),

    upsertMyGroup(group: MyGroupRef): void {
      const { list, dissolved } = groups.get();
      const others = list.filter(({ groupId }) => groupId !== group.groupId);
      const left = withMark(dissolved, group.groupId, false);
      change({ list: [...others, group], dissolved: left });
      write((db) => table.upsertMyGroup(db, group));
    },

    removeMyGroup(groupId: string): void {
      const { list, dissolved } = groups.get();
      rosters.forgetStored(membersOf(groupId));
      change({ list: list.filter((group) => group.groupId !== groupId) });
      write((db) => table.removeMyGroup(db, groupId, dissolved.has(groupId)));
    },

    /**
     * Replaces the group's members. `roster` is the server's list that they were made from. Nothing
     * happens if the same object was already applied and saved.
     */
    setGroupMembers(groupId: string, members: Members | (() => Members), roster?: object): void {
      const before = groups.get().members.get(groupId);
      if (roster && before && rosters.isSettled(roster, before)) return;
      const given = typeof members === 'function' ? members() : members;
      const next = before && areSame(before, given) ? before : given;
      if (next !== before) setMembers(groupId, next);
      if (roster) rosters.noteSource(roster, next);
      const db = writable();
      if (db) rosters.store(db, groupId, next);
    },

    upsertGroupMember(member: GroupMember): void {
      const { groupId, memberRef } = member;
      setMembers(groupId, [...without(membersOf(groupId), memberRef), member]);
      write((db) => table.upsertGroupMember(db, member));
    },

    removeGroupMember(groupId: string, memberRef: Did): void {
      setMembers(groupId, without(membersOf(groupId), memberRef));
      write((db) => table.removeGroupMember(db, groupId, memberRef));
    },

    setGroupRecovering: (groupId: string, isOn: boolean): void => mark('recovering', groupId, isOn),
    setGroupDissolved: (groupId: string, isOn: boolean): void => mark('dissolved', groupId, isOn),

    setMuteAllUntil(groupId: string, until: number): void {
      const end = Math.max(0, Math.trunc(until));
      const { owner } = groups.get();
      if (owner) void noteMuteAll(owner, groupId, end);
      if (end === (muteAll.get(groupId) ?? 0)) return;
      muteAll = new Map(muteAll).set(groupId, end);
      change({});
    },

    /**
     * Never fails. Repeats until the database can be read or the identity is no longer signed in.
     */
    async loadGroupsForDid(did: Did): Promise<void> {
      const load = ++lastLoad;
      groups.set({ ...NONE, owner: did, isLoading: true });
      const isCurrent = () => load === lastLoad;
      const loaded = await readAccountData(() => read(did), isCurrent);
      if (isCurrent()) change({ ...loaded, isLoading: false });
    },

    clearGroupsInMemory,

    clearGroupsForDid(did: Did): void {
      if (groups.get().owner === did) clearGroupsInMemory();
    },
  };
}

const without = (members: Members, memberRef: Did): Members =>
  members.filter((member) => member.memberRef !== memberRef);

function withMark(marked: ReadonlySet<string>, groupId: string, isOn: boolean) {
  const others = [...marked].filter((id) => id !== groupId);
  return new Set(isOn ? [...others, groupId] : others);
}

/** Compares the members regardless of their order. */
function areSame(before: Members, next: Members): boolean {
  const byRef = new Map(before.map((member) => [member.memberRef, member]));
  const refs = new Set(next.map(({ memberRef }) => memberRef));
  return (
    before.length === next.length &&
    byRef.size === before.length &&
    refs.size === next.length &&
    next.every((member) => isSame(member, byRef.get(member.memberRef)))
  );
}
