import { serverTimeNow } from '@/core/server-time';
import { dbWrite } from '@/state/db/account-db';
import { createPendingInboundDao } from './create-pending-inbound-dao';
import { isCountable } from './protocol-policy';

export type { NewPendingInboundItem, PendingInboundItem } from './create-pending-inbound-dao';

export const {
  journalBatch,
  listPendingByDevice,
  listPendingByPeer,
  notePendingFailure,
  notePendingMergeFailure,
  deletePendingMany,
  existingMessageIds,
  putPending,
  removePending,
  notePendingTry,
  countPendingByDevice,
} = createPendingInboundDao({
  dbWrite: (task, queueKey) => dbWrite(task, queueKey),
  serverTimeNow: () => serverTimeNow(),
  isCountable,
});
