import { callEventIngress } from '@/services/call/signals/call-event-ingress';
import { did16 } from '@/services/store/signed-request';
import { kvGet, kvSet } from '@/state/persist';
import { defaultDecryptorDeps } from './decryptor';
import { createCallSignalIntake } from './dispatch/call-signal-intake';
import { createWithoutGroups } from './groups/without-groups';
import { createRelayReceiving } from './inbound/relay-receiving';
import { createMessageLifecycle, type MessageLifecycle } from './lifecycle/message-lifecycle';
import type { RunningAccount } from './lifecycle/running-account';
import { createChatStoreSenders } from './outbound/chat-store-senders';
import { createRelaySending } from './outbound/relay-sending';
import { publishPairChannel } from './pair-channel';
import type { PairMessage } from './pair-message';
import type { RelayRuntimePorts } from './relay-runtime-ports';
import type { RelayTransport } from './relay-transport';

export type RelayService = ReturnType<typeof createRelayRuntime>;

/**
 * Puts together what sends, receives and fetches messages, for whoever is signed in. The lifecycle
 * starts and stops all of it, and knows for whom it runs.
 */
export function createRelayRuntime(ports: RelayRuntimePorts) {
  const account: RunningAccount = {
    session: () => lifecycle.session(),
    sameAccount: (session) => lifecycle.sameAccount(session),
    deps: () => lifecycle.deps(),
    transport: () => lifecycle.transport(),
    waitForBlockList: (session) => lifecycle.waitForBlockList(session),
    isConnected: () => lifecycle.isConnected(),
  };
  const groups = createWithoutGroups(ports);
  const callSignals = createCallSignalIntake(callEventIngress);
  const sending = createRelaySending(account, ports, callSignals);
  const receiving = createRelayReceiving(account, ports, sending, groups);
  const { recovery, ingress, pulls } = receiving;

  const lifecycle: MessageLifecycle = createMessageLifecycle({
    ...{ ...ports, ...groups, defaultDecryptorDeps },
    activateCallAccount: async (did) => callEventIngress.activateAccount(did),
    deactivateCallAccount: callEventIngress.deactivate,
    resetSignaling: sending.calls.reset,
    restoreMeetingAnswers: () => ports.restoreMeetingAnswers({ get: kvGet, set: kvSet }),
    bindMeetingAnswerSender: () => ports.bindMeetingAnswerSender(sending.answerConference),
    bindSenders: () => senders().bindSenders(),
    unbindSenders: () => senders().unbindSenders(),
    onIncoming: ingress.onIncoming,
    runOfflineSync: pulls.run,
    pullPeer: pulls.pullPeer,
    isSyncComplete: () => pulls.isComplete,
    syncMerged: () => pulls.syncMerged,
    clearOwedReceipts: sending.clearOwedReceipts,
    ingress: () => ingress,
    recovery: () => recovery,
  });

  const senders = () =>
    createChatStoreSenders(ports.senderSlots(), {
      ...{ ...sending, ...groups, ...lifecycle, retryDecrypt: recovery.retryDecrypt },
      async pullPeer(peer) {
        const own = lifecycle.session();
        if (own) await pulls.pullPeer(peer, did16(own.did));
      },
    });

  return {
    ...{ ...lifecycle, ...sending, ...groups },
    setCallSignalHandler: callSignals.setCallSignalHandler,
    setMeetingDirectHandler: callSignals.setMeetingDirectHandler,
    setMyGroupsSyncHandler: receiving.setMyGroupsSyncHandler,
    reconcileReactions: receiving.reconcileReactions,
    ingestPushedCall: ingress.ingestPushedCall,

    publishPairChannel: (message: PairMessage, method?: string): Promise<void> =>
      publishPairChannel(lifecycle.transport(), lifecycle.ensureWakuConnected, message, method),

    /** For a new device that waits for its grant. Null when messaging doesn't run. */
    async pairReceiverTransport(): Promise<RelayTransport | null> {
      await lifecycle.whenSettled();
      const transport = lifecycle.transport();
      if (!lifecycle.session() || !transport) return null;
      if (await lifecycle.ensureWakuConnected()) return transport;
      throw new Error('配对通道连接较慢,请检查网络后重试');
    },
  };
}
