import { logFailure } from '@/lib/errors';
import type { GroupMember } from '@/services/groups/requests/group-types';
import type { AccountDb } from '@/state/db/create-account-db';
import type { GroupDao } from './group-dao';

export type Members = readonly GroupMember[];

/**
 * Remembers which lists of members are in the database, so that an unchanged list isn't written
 * again. The lists are compared by object identity.
 */
export function createStoredRosters({
  replaceGroupMembers,
}: Pick<GroupDao, 'replaceGroupMembers'>) {
  /**
   * The member lists that are in the database or being written. The value identifies the write, so
   * that a failed one doesn't remove the entry of a later one.
   */
  const stored = new WeakMap<Members, object>();
  /**
   * For each member list that came from a server, the list in memory that was made from it. If the
   * same list comes again, nothing has to be done.
   */
  const madeOf = new WeakMap<object, Members>();

  return {
    noteStored: (members: Members): void => void stored.set(members, {}),
    forgetStored: (members: Members): void => void stored.delete(members),
    noteSource: (roster: object, members: Members): void => void madeOf.set(roster, members),

    isSettled: (roster: object, members: Members): boolean =>
      madeOf.get(roster) === members && stored.has(members),

    store(db: AccountDb, groupId: string, members: Members): void {
      if (stored.has(members)) return;
      const write = {};
      stored.set(members, write);
      replaceGroupMembers(db, groupId, members).catch((error) => {
        if (stored.get(members) === write) stored.delete(members);
        logWriteFailure(error);
      });
    },
  };
}

export const logWriteFailure = logFailure('[groups] 写库失败:');
