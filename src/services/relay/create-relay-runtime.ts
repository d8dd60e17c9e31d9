import { appCore } from '@/core/app-core';
import * as prefNotice from '@/services/account/pref-notice';
import { callEventIngress } from '@/services/call/signals/call-event-ingress';
import * as contactService from '@/services/contacts/contact-service';
import * as contactsSync from '@/services/contacts/contacts-sync';
import { lookUpNameForOthers } from '@/services/contacts/peer-profiles';
import * as devices from '@/services/e2ee/device-session';
import { did16 } from '@/services/e2ee/device-signer';
import * as announcements from '@/services/groups/announcements/announcement-service';
import { loadGroupVisibleFrom } from '@/services/groups/device-store/group-visible-from';
import * as normalGroups from '@/services/groups/normal/normal-group-service';
import * as privacyGroups from '@/services/groups/privacy/privacy-group-service';
import { requestDeviceCheck } from '@/services/identity/device-removal-watch';
import { prewarmRelays } from '@/services/sfu/relay-selector';
import type * as ChatStore from '@/state/chats';
import type * as ContactStore from '@/state/contacts';
import type * as GroupStore from '@/state/groups';
import { defaultDecryptorDeps } from './decryptor';
import { createCallSignalIntake } from './dispatch/call-signal-intake';
import type { OwnNoticePorts } from './dispatch/own-notices';
import type { GroupFlowPorts } from './groups/group-flow-ports';
import { createGroupFlows } from './groups/group-flows';
import { createRelayReceiving } from './inbound/relay-receiving';
import { createCallAccount } from './lifecycle/call-account';
import { createMessageLifecycle, type MessageLifecycle } from './lifecycle/message-lifecycle';
import type { RunningAccount } from './lifecycle/running-account';
import { type ChatStoreSenders, createChatStoreSenders } from './outbound/chat-store-senders';
import { isMessageLost } from './outbound/lost-text-finder';
import { createRelaySending } from './outbound/relay-sending';
import { publishPairChannel } from './pair-channel';
import type { PairMessage } from './pair-message';
import type { RelayTransport } from './relay-transport';

/** What the relay service uses of the app's stores, which services can't import. */
export interface RelayRuntimePorts {
  chatStore: typeof ChatStore;
  contactStore: typeof ContactStore;
  groupStore: typeof GroupStore;
  hasAppliedToGroup: GroupFlowPorts['hasAppliedToGroup'];
  refreshAccountPrefs: OwnNoticePorts['refreshAccountPrefs'];
}

export type RelayService = ReturnType<typeof createRelayRuntime>;

/**
 * Puts together what sends, receives and fetches messages for the signed-in identity.
 * `message-lifecycle` starts and stops all of it, and knows which identity that is.
 *
 *     chats ── sending ─┐                 ┌─ ingress (relay, pushes) ─┐
 *                       ├─ relay, stores ─┤                           ├─ journal ── dispatcher ── chats,
 *     groups ───────────┘                 └─ pulls (stores) ──────────┘             groups, calls
 */
export function createRelayRuntime(ports: RelayRuntimePorts) {
  const { chatStore, contactStore, groupStore } = ports;
  const chats = appCore.messages;
  // All parts ask this object about the signed-in account. It passes their questions on to
  // `lifecycle`, which is created after them, because it starts them.
  const account: RunningAccount = {
    session: () => lifecycle.session(),
    sameAccount: (session) => lifecycle.sameAccount(session),
    deps: () => lifecycle.deps(),
    transport: () => lifecycle.transport(),
    waitForBlockList: (session) => lifecycle.waitForBlockList(session),
    isConnected: () => lifecycle.isConnected(),
    visibleFromReady: () => lifecycle.visibleFromReady(),
  };
  const callSignals = createCallSignalIntake(callEventIngress);
  const sending = createRelaySending(account, callSignals);
  const groups = createGroupFlows({
    account,
    chats,
    chatStore,
    contactStore,
    contactsSync,
    groupStore,
    normalGroups,
    privacyGroups,
    announcements,
    lookUpNameForOthers,
    sendPlaintext: sending.sendPlaintext,
    isMessageLost,
    hasAppliedToGroup: ports.hasAppliedToGroup,
    sendMyGroupsSyncNotice: sending.sendMyGroupsSyncNotice,
    calls: sending.calls,
  });
  const receiving = createRelayReceiving(account, ports, sending, groups);
  const { ingress, pulls, recovery } = receiving;

  const lifecycle: MessageLifecycle = createMessageLifecycle({
    calls: createCallAccount({
      signaling: sending.calls,
      answerConference: sending.answerConference,
      async askForMeetingAnswers() {
        // If a push with a call has started the app, the relay may not be connected yet.
        await lifecycle.ensureWakuConnected();
        await sending.askForMeetingAnswers();
      },
    }),
    chats,
    contactStore,
    devices,
    groups,
    groupStore,
    ingress,
    pulls,
    recovery,
    sending,
    senders: {
      bindSenders: () => senders.bindSenders(),
      unbindSenders: () => senders.unbindSenders(),
    },
    defaultDecryptorDeps,
    loadGroupVisibleFrom,
    prewarmRelays,
    requestDeviceCheck,
  });
  const senders: ChatStoreSenders = createChatStoreSenders({
    chatStore,
    contactService,
    prefNotice,
    groups,
    lifecycle,
    recovery,
    sending,
    async pullPeer(peer) {
      const own = lifecycle.session();
      if (own) await pulls.pullPeer(peer, did16(own.did));
    },
  });

  return {
    ...lifecycle,
    ...sending,
    ...groups,
    setCallSignalHandler: callSignals.setCallSignalHandler,
    setMeetingDirectHandler: callSignals.setMeetingDirectHandler,
    setMyGroupsSyncHandler: receiving.setMyGroupsSyncHandler,
    reconcileReactions: receiving.reconcileReactions,
    ingestPushedCall: ingress.ingestPushedCall,

    async publishPairChannel(message: PairMessage, method?: string): Promise<void> {
      // Waits for the relay. It is being connected again if the app has just come back from a
      // sign-in page in the browser.
      await lifecycle.whenSettled();
      const { ensureWakuConnected } = lifecycle;
      await publishPairChannel(lifecycle.transport(), ensureWakuConnected, message, method);
    },

    /**
     * The connection over which this phone can be added to another account, while it is signed in
     * to one. Null when messaging doesn't run.
     */
    async pairReceiverTransport(): Promise<RelayTransport | null> {
      await lifecycle.whenSettled();
      const transport = lifecycle.transport();
      if (!lifecycle.session() || !transport) return null;
      if (await lifecycle.ensureWakuConnected()) return transport;
      throw new Error('配对通道连接较慢,请检查网络后重试');
    },
  };
}
