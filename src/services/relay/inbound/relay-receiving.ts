import { appCore } from '@/core/app-core';
import { markColdStart } from '@/diagnostics/cold-start';
import { pushCallNoise } from '@/diagnostics/push-diag-log';
import { logFailure } from '@/lib/errors';
import * as callRefs from '@/services/call/signals/call-ref-links';
import * as meetingAnswers from '@/services/call/signals/meeting-answers';
import * as contactsSync from '@/services/contacts/contacts-sync';
import * as pastBlocks from '@/services/contacts/past-blocks';
import * as devices from '@/services/e2ee/device-session';
import type { RelayRuntimePorts } from '@/services/relay/create-relay-runtime';
import {
  createMessageDispatcher,
  type MessageDispatcherPorts,
} from '@/services/relay/dispatch/message-dispatcher';
import { createOwnCopies } from '@/services/relay/dispatch/own-copies';
import type { GroupFlows } from '@/services/relay/groups/group-flows';
import type { RunningAccount } from '@/services/relay/lifecycle/running-account';
import type { RelaySending } from '@/services/relay/outbound/relay-sending';
import * as receiptLedger from '@/services/relay/receipts/receipt-ledger';
import { createOfflinePulls, type OfflinePulls } from '@/services/relay/sync/offline-pulls';
import { createReactionReconcile } from '@/services/relay/sync/reaction-reconcile';
import { listStrangers } from '@/services/relay/sync/stranger-list';
import { createInboundRecovery } from './inbound-recovery';
import { createInboundJournal } from './journal/inbound-journal';
import { openJournal } from './journal/open-journal';
import { createOwedMessages } from './journal/owed-messages';
import { createRealtimeIngress, type RealtimeIngress } from './realtime-ingress';
import { traceReceive } from './receive-trace';

type MyGroupsSyncHandler = NonNullable<ReturnType<MessageDispatcherPorts['myGroupsSyncHandler']>>;

/**
 * Puts together what receives messages: from the relay, from the stores, and again from the
 * journal.
 */
export function createRelayReceiving(
  account: RunningAccount,
  ports: RelayRuntimePorts,
  sending: RelaySending,
  groups: GroupFlows,
) {
  const { chatStore, contactStore, refreshAccountPrefs } = ports;
  const chats = appCore.messages;
  const { sendPlaintext, sendReceipt } = sending;
  let myGroupsSyncHandler: MyGroupsSyncHandler | null = null;

  const open = () => {
    const own = account.session();
    return own && openJournal(own.did);
  };
  const pullPeer: OfflinePulls['pullPeer'] = (...pull) => pulls.pullPeer(...pull);
  const dispatcher = createMessageDispatcher({
    chats,
    chatStore,
    contactStore,
    contactsSync,
    groups,
    meetingAnswers,
    receipts: receiptLedger,
    ownCopies: createOwnCopies({ account, pullPeer }),
    signaling: sending.calls,
    notePushedRefDecoded(ref, kind) {
      // This module is loaded late, so that messaging can start without the code for calls.
      import('@/services/call/signals/call-ref-resolve')
        .then(({ notePushedRefDecoded }) => notePushedRefDecoded(ref, kind))
        .catch(logFailure('[relay-service] call ref link failed (ignored):'));
    },
    refreshAccountPrefs,
    repeatMeetingAnswers: sending.repeatMeetingAnswers,
    myGroupsSyncHandler: () => myGroupsSyncHandler,
  });
  const owed = createOwedMessages({ open, chats });
  const store = { open: openJournal };
  const journal = createInboundJournal({
    account,
    chats,
    contactStore,
    pastBlocks,
    dispatcher,
    owed,
    store,
  });
  // `createInboundRecovery` decrypts messages that have failed before. It then sends a receipt, and
  // fetches what else may be missing, so it needs the modules for both.
  const recovery = createInboundRecovery({
    account,
    chats,
    devices,
    journal,
    owed,
    open,
    sendPlaintext,
    fireDelivered: (messages) => ingress.fireDelivered(messages),
    pullPeer,
  });
  const ingress: RealtimeIngress = createRealtimeIngress({
    account,
    chats,
    callRefs,
    journal,
    recovery,
    sendReceipt,
    pullSelfSyncGap: (...gap) => pulls.pullSelfSyncGap(...gap),
    traceReceive,
  });
  const pulls: OfflinePulls = createOfflinePulls({
    account,
    chats,
    chatStore,
    contactStore,
    dispatcher,
    groups,
    ingress,
    journal,
    owed,
    recovery,
    listStrangers,
    completed(stats) {
      pushCallNoise('offline-pull', 'info', 'offline pull done', stats);
      markColdStart('sync');
    },
  });
  const { reconcileReactions } = createReactionReconcile({ account, chats, groups, journal });

  return {
    recovery,
    ingress,
    pulls,
    reconcileReactions,

    /**
     * Sets the function that is called when the user has joined or created a group on another
     * device.
     */
    setMyGroupsSyncHandler(handler: MyGroupsSyncHandler | null): void {
      myGroupsSyncHandler = handler;
    },
  };
}
