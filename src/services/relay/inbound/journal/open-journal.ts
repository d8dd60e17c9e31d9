import type { Did } from '@/lib/did';
import { getAccountDb } from '@/state/db/account-db';
import type { AccountDb } from '@/state/db/create-account-db';
import * as dao from './pending-inbound-dao';

export type Journal = ReturnType<typeof journalIn>;

/** The journal of an identity, or null while its database isn't open. */
export function openJournal(did: Did): Journal | null {
  const db = getAccountDb(did);
  return db && journalIn(db);
}

/**
 * The journal in a database. `queueKey` is a peer's DID: while this peer is calling the user, the
 * database runs tasks with this key first.
 */
export const journalIn = (db: AccountDb) => ({
  existingMessageIds: dao.existingMessageIds.bind(null, db),
  journalBatch: dao.journalBatch.bind(null, db),
  listByPeer: dao.listPendingByPeer.bind(null, db),
  listByDevice: dao.listPendingByDevice.bind(null, db),
  read: dao.readPending.bind(null, db),
  keepFromBlocked: dao.keepFromBlocked.bind(null, db),
  deleteMany: dao.deletePendingMany.bind(null, db),
  noteMergeFailure: dao.notePendingMergeFailure.bind(null, db),
  notePendingFailure: dao.notePendingFailure.bind(null, db),
});
