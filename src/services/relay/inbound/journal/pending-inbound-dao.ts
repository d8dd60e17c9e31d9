import { serverTimeNow } from '@/core/server-clock';
import { isCountable } from '@/services/relay/inbound/protocol-policy';
import { dbWrite } from '@/state/db/account-db';
import { createPendingInboundDao } from './create-pending-inbound-dao';

export const {
  journalBatch,
  listPendingByDevice,
  listPendingByPeer,
  readPending,
  notePendingFailure,
  notePendingMergeFailure,
  keepFromBlocked,
  forgetFromBlocked,
  deletePendingMany,
  existingMessageIds,
  putPending,
  removePending,
  notePendingTry,
  countPendingByDevice,
} = createPendingInboundDao({ dbWrite, serverTimeNow, isCountable });
