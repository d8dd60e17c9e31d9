import { markColdStart } from '@/diagnostics/cold-start';
import { pushCallNoise, pushLog } from '@/diagnostics/push-diag-log';
import type { GroupFlows } from './groups/without-groups';
import { createInboundJournal } from './inbound/inbound-journal';
import { createInboundRecovery, type InboundRecovery } from './inbound/inbound-recovery';
import { openJournal } from './inbound/open-journal';
import { createRealtimeIngress, type RealtimeIngress } from './inbound/realtime-ingress';
import { traceReceive } from './inbound/receive-trace';
import { createMessageDispatcher } from './message-dispatcher';
import { createReactionReconcile } from './reaction-reconcile';
import {
  receiptCacheFor,
  recordAccepted,
  recordRejected,
  storeReceiptCache,
} from './receipts/receipt-ledger';
import type { RelayRuntimePorts } from './relay-runtime-ports';
import type { RelaySending } from './relay-sending';
import type { RunningAccount } from './running-account';
import { createOfflinePulls, type OfflinePulls } from './sync/offline-pulls';
import { listStrangers } from './sync/stranger-list';

type MyGroupsSyncHandler = NonNullable<
  ReturnType<Parameters<typeof createMessageDispatcher>[0]['myGroupsSyncHandler']>
>;

/** Everything that comes in: over the relay, from the stores, and once more from the journal. */
export function createRelayReceiving(
  account: RunningAccount,
  ports: RelayRuntimePorts,
  { sendPlaintext, sendReceipt, calls }: RelaySending,
  groups: GroupFlows,
) {
  let myGroupsSyncHandler: MyGroupsSyncHandler | null = null;

  const { mergeDecrypted } = createMessageDispatcher({
    ...{ ...ports, ...groups },
    ...{ receiptCacheFor, storeReceiptCache, recordAccepted, recordRejected },
    handleCall: calls.handleInboundSettled,
    myGroupsSyncHandler: () => myGroupsSyncHandler,
  });
  // The rest needs one another: what stands further down is asked for only when it is used.
  const journal = createInboundJournal({
    ...{ ...ports, ...account, mergeDecrypted },
    placeOwed: (row) => recovery.placeOwed(row),
    store: { open: openJournal },
  });
  const recovery: InboundRecovery = createInboundRecovery({
    ...{ ...ports, ...account, ...journal, sendPlaintext },
    open() {
      const own = account.session();
      return own && openJournal(own.did);
    },
    fireDelivered: (messages) => ingress.fireDelivered(messages),
    pullPeer: (...pull) => pulls.pullPeer(...pull),
  });
  const ingress: RealtimeIngress = createRealtimeIngress({
    ...{ ...ports, ...account, ...journal, sendReceipt, traceReceive },
    ...{ catchUp: recovery.catchUp, diag: pushLog },
    noteRealtimeUndecryptable: recovery.noteRealtimeUndecryptable,
    recovered(device) {
      recovery.escapeRounds.delete(device);
      recovery.rtFrontierFails.delete(device);
    },
    callRefLinked: (ref) => ports.callRefLink(ref) !== null,
    pullSelfSyncGap: (...gap) => pulls.pullSelfSyncGap(...gap),
  });
  const pulls: OfflinePulls = createOfflinePulls({
    ...{ ...ports, ...account, ...groups, ...journal, mergeDecrypted, listStrangers },
    ...{ sweepTerminal: recovery.sweepTerminal, retryPending: recovery.retryPending },
    fireDelivered: ingress.fireDelivered,
    recovered: (device) => void recovery.escapeRounds.delete(device),
    completed(stats) {
      pushCallNoise('offline-pull', 'info', 'offline pull done', stats);
      markColdStart('sync');
    },
  });

  return {
    ...{ recovery, ingress, pulls },
    ...createReactionReconcile({ ...ports, ...account, ...groups, ...journal }),

    /** Told when another own device has joined or left a group. */
    setMyGroupsSyncHandler(handler: MyGroupsSyncHandler | null): void {
      myGroupsSyncHandler = handler;
    },
  };
}
