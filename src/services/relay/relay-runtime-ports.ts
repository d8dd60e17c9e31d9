import type { MessageCommands } from '@/core/message-commands';
import type { Did } from '@/lib/did';
import type { MessageDispatcherPorts } from './dispatch/message-dispatcher';
import type { InboundRecoveryPorts } from './inbound/inbound-recovery';
import type { InboundJournalPorts } from './inbound/journal/inbound-journal';
import type { RealtimeIngressPorts } from './inbound/realtime-ingress';
import type { MessageLifecyclePorts } from './lifecycle/message-lifecycle';
import type { SenderSlots } from './outbound/chat-store-senders';
import type { SideWiresPorts } from './outbound/side-wires';
import type { PlaintextSenderPorts } from './plaintext-sender';
import type { createReceiptDispatcher } from './receipts/receipt-dispatcher';
import type { OfflinePullsPorts } from './sync/offline-pulls';

type ReceiptPorts = Parameters<typeof createReceiptDispatcher>[0];

/** What the chat store takes in, and how it is kept from doing so for every single message. */
type ChatPorts = Pick<
  OfflinePullsPorts,
  | 'waitForLocalAccountData'
  | 'conversationDids'
  | 'hasPrivacyHistory'
  | 'setSyncing'
  | 'getSyncedOnce'
  | 'markSyncedOnce'
  | 'beginMergeBatch'
  | 'endMergeBatch'
> &
  Pick<MessageLifecyclePorts, 'ownerDid'> &
  Pick<InboundJournalPorts, 'flushMergeBatch'> &
  Pick<InboundRecoveryPorts, 'isPersistReady' | 'appendUndecryptable'> &
  Pick<RealtimeIngressPorts, 'allowsIncomingMsg'> &
  Pick<
    MessageDispatcherPorts,
    | 'appendIncomingMessage'
    | 'appendSyncedSent'
    | 'applyIncomingReaction'
    | 'applyIncomingEditByPeer'
    | 'markSentDelivered'
    | 'markSentRead'
    | 'markGroupSentRead'
    | 'refreshAccountConvPrefs'
  >;

type PeoplePorts = Pick<
  MessageDispatcherPorts,
  'refreshBlocksFromStore' | 'refreshAfterContactChange'
>;

type GroupPorts = Pick<
  MessageLifecyclePorts,
  'loadGroupVisibleFrom' | 'subscribeMyGroups' | 'getMyGroupIds'
> &
  Pick<MessageCommands, 'appendLocalGroupSystemMessage'>;

type CallPorts = Pick<PlaintextSenderPorts, 'hangupTrace' | 'inviteTrace'> &
  Pick<
    MessageDispatcherPorts,
    'notePushedRefDecoded' | 'rememberAuthenticatedMeetingAnswer' | 'flushMeetingAnswers'
  > &
  Pick<MessageLifecyclePorts, 'bindCallRefLinkAccount' | 'bindMeetingAnswers'> &
  Pick<SideWiresPorts, 'rememberMeetingAnswer'>;

/** Keys and standing of this device. */
type DevicePorts = Pick<
  MessageLifecyclePorts,
  | 'loadDeviceSession'
  | 'retryPendingPublish'
  | 'replaceOpksOnce'
  | 'topUpOpksIfNeeded'
  | 'prewarmRelays'
> &
  Pick<InboundRecoveryPorts, 'replenishOpks'>;

/**
 * What the relay service takes from those who in turn need it. Each flow of the groups adds what it
 * calls. The ports are looked up when they are used, as most of their owners load later.
 */
export interface RelayRuntimePorts
  extends ChatPorts,
    PeoplePorts,
    GroupPorts,
    CallPorts,
    DevicePorts,
    Pick<ReceiptPorts, 'exclusionsFor'> {
  senderSlots(): SenderSlots;
  requestDeviceCheck(reason: 'relay-start' | 'send-failed'): Promise<void>;
  /** The meeting that a pushed call led to. */
  callRefLink(ref: string): string | null;
  restoreMeetingAnswers(store: {
    get(key: string): Promise<unknown>;
    set(key: string, value: unknown): Promise<void>;
  }): Promise<unknown>;
  bindMeetingAnswerSender(send: (target: Did, meetingId: string) => Promise<unknown>): void;
}
