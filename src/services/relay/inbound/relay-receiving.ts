import { markColdStart } from '@/diagnostics/cold-start';
import { pushCallNoise, pushLog } from '@/diagnostics/push-diag-log';
import { createMessageDispatcher } from '@/services/relay/dispatch/message-dispatcher';
import type { GroupFlows } from '@/services/relay/groups/without-groups';
import type { RunningAccount } from '@/services/relay/lifecycle/running-account';
import type { RelaySending } from '@/services/relay/outbound/relay-sending';
import {
  receiptCacheFor,
  recordAccepted,
  recordRejected,
  storeReceiptCache,
} from '@/services/relay/receipts/receipt-ledger';
import type { RelayRuntimePorts } from '@/services/relay/relay-runtime-ports';
import { createOfflinePulls, type OfflinePulls } from '@/services/relay/sync/offline-pulls';
import { createReactionReconcile } from '@/services/relay/sync/reaction-reconcile';
import { listStrangers } from '@/services/relay/sync/stranger-list';
import { createInboundRecovery, type InboundRecovery } from './inbound-recovery';
import { createInboundJournal } from './journal/inbound-journal';
import { openJournal } from './journal/open-journal';
import { createRealtimeIngress, type RealtimeIngress } from './realtime-ingress';
import { traceReceive } from './receive-trace';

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
