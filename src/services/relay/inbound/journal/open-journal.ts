import type { Did } from '@/lib/did';
import { getAccountDb } from '@/state/db/account-db';
import * as dao from './pending-inbound-dao';

export type Journal = NonNullable<ReturnType<typeof openJournal>>;

/**
 * The journal of an identity, or null while its database isn't open. `queueKey` is a peer's DID:
 * while this peer is calling the user, the database runs tasks with this key first.
 */
export function openJournal(did: Did) {
  const db = getAccountDb(did);
  return (
    db && {
      existingMessageIds: dao.existingMessageIds.bind(null, db),
      journalBatch: dao.journalBatch.bind(null, db),
      listByPeer: dao.listPendingByPeer.bind(null, db),
      listByDevice: dao.listPendingByDevice.bind(null, db),
      read: dao.readPending.bind(null, db),
      deleteMany: dao.deletePendingMany.bind(null, db),
      noteMergeFailure: dao.notePendingMergeFailure.bind(null, db),
      notePendingFailure: dao.notePendingFailure.bind(null, db),
    }
  );
}
