import { bodyOf, type Did } from '@/lib/did';
import { logFailure, nothingIfDamaged } from '@/lib/errors';
import { createQueue } from '@/lib/queue';
import { kvGet, kvSet } from '@/state/persist';

interface AnnouncedJoinPorts {
  kvGet(key: string): Promise<unknown>;
  kvSet(key: string, value: unknown): Promise<void>;
}

interface Joins {
  key: string;
  entries: Set<string>;
}

/**
 * Remembers which members an owner has announced to the group, so that each one who joins by the
 * group's link is announced once. Those who are already members when this device first loads the
 * group aren't announced. Fails if the record can't be read, because all members would be announced
 * again.
 */
export function createAnnouncedJoinState({ kvGet, kvSet }: AnnouncedJoinPorts) {
  const inTurn = createQueue();
  let last: Joins | null = null;

  async function load(did: Did): Promise<Joins> {
    const key = `group.announcedJoin.v1.${bodyOf(did)}`;
    if (last?.key === key) return last;
    const stored = await kvGet(key).catch(nothingIfDamaged);
    last = { key, entries: new Set(Array.isArray(stored) ? stored.map(String) : []) };
    return last;
  }

  /**
   * Adds members to those who needn't be announced any more, and stores them all. If storing fails,
   * the change is only kept in memory.
   */
  async function add({ key, entries }: Joins, added: readonly string[]): Promise<void> {
    for (const entry of added) entries.add(entry);
    await kvSet(key, [...entries]).catch(logFailure('[group-join] 已播报名单保存失败:'));
  }

  return {
    hasAnnouncedJoin: (did: Did, groupId: string, member: Did): Promise<boolean> =>
      inTurn(async () => (await load(did)).entries.has(entryOf(groupId, member))),

    /**
     * Notes that the owner announces to the group that this member has joined. Returns false if
     * that was noted before, so that nobody is announced twice.
     */
    markAnnouncedJoin: (did: Did, groupId: string, member: Did): Promise<boolean> =>
      inTurn(async () => {
        const joins = await load(did);
        const entry = entryOf(groupId, member);
        if (joins.entries.has(entry)) return false;
        await add(joins, [entry]);
        return true;
      }),

    /**
     * Call this after the owner has removed a member. If the member joins again, the group is told
     * again.
     */
    forgetAnnouncedJoin: (did: Did, groupId: string, member: Did): Promise<void> =>
      inTurn(async () => {
        const joins = await load(did);
        if (joins.entries.delete(entryOf(groupId, member))) await add(joins, []);
      }),

    baselineAnnouncedJoins: (did: Did, groupId: string, members: readonly Did[]): Promise<void> =>
      inTurn(async () => {
        const joins = await load(did);
        const taken = `${groupId}|*`;
        if (joins.entries.has(taken)) return;
        await add(joins, [taken, ...members.map((member) => entryOf(groupId, member))]);
      }),
  };
}

const entryOf = (groupId: string, member: Did): string => `${groupId}|${bodyOf(member)}`;

export const { hasAnnouncedJoin, markAnnouncedJoin, forgetAnnouncedJoin, baselineAnnouncedJoins } =
  createAnnouncedJoinState({ kvGet, kvSet });
