import type { Did } from '@/lib/did';
import type { PendingReason } from '@/services/relay/inbound/protocol-policy';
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
      existingMessageIds: (messages: readonly dao.MessageInChat[], queueKey?: string) =>
        dao.existingMessageIds(db, messages, queueKey),
      journalBatch: (items: readonly dao.NewPendingInboundItem[]) => dao.journalBatch(db, items),
      listByPeer: (peer: Did) => dao.listPendingByPeer(db, peer),
      listByDevice: (...device: [sender: string, deviceHex: string]) =>
        dao.listPendingByDevice(db, ...device),
      read: (heads: readonly dao.PendingHead[]) => dao.readPending(db, heads),
      deleteMany: (ids: readonly string[]) => dao.deletePendingMany(db, ids),
      noteMergeFailure: (id: string, queueKey?: string) =>
        dao.notePendingMergeFailure(db, id, queueKey),
      notePendingFailure: (id: string, reason: PendingReason, queueKey?: string) =>
        dao.notePendingFailure(db, id, reason, queueKey),
    }
  );
}
