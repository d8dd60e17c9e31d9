import type { Did } from '@/lib/did';
import type {
  Conversation,
  MeetingRecord,
  MessageRowId,
  SendConfirmation,
  SendTarget,
  TextAttempt,
} from '@/services/chat/chat-records';
import type { ReceiptMark } from '@/services/chat/codecs/payloads';
import type { LinkPreview } from '@/services/chat/link-preview';
import type { HlcStamp } from '@/services/relay/addresses';
import { AccountSyncScope } from '@/services/wire/gen/common-v1-message';

type Slot<Call> = (call: Call | null) => void;

type SendText = (target: string, text: string, attempt?: TextAttempt) => Promise<SendConfirmation>;

type Change = 'add' | 'remove';

interface PrivacyReadMark {
  signPubHex: string;
  seq: number;
}

/** Where the chat store and the contacts look for somebody who sends. Empty while nobody does. */
export interface SenderSlots {
  setMessageSender: Slot<SendText>;
  setGroupMessageSender: Slot<SendText>;
  setPrivacyGroupMessageSender: Slot<SendText>;
  setReactionSender: Slot<
    (target: SendTarget, id: MessageRowId, emoji: string, change: Change) => Promise<unknown>
  >;
  setEditSender: Slot<
    (
      target: SendTarget,
      id: MessageRowId,
      text: string,
      anchorHlc?: HlcStamp,
      preview?: LinkPreview,
    ) => Promise<unknown>
  >;
  setReadReceiptSender: Slot<(peer: Did, marks: ReceiptMark[]) => Promise<unknown>>;
  setGroupReadReceiptSender: Slot<(groupId: string, marks: ReceiptMark[]) => Promise<unknown>>;
  setPrivacyGroupReadReceiptSender: Slot<
    (groupId: string, marks: PrivacyReadMark[], references: string[]) => Promise<unknown>
  >;
  setGroupSystemBroadcaster: Slot<(groupId: string, text: string) => void>;
  setGroupMeetingRecordBroadcaster: Slot<(groupId: string, meeting: MeetingRecord) => void>;
  setRetryHandler: Slot<(peer: Did) => void>;
  setPeerPullHandler: Slot<(conversation: Conversation) => void>;
  setCatchUpBeforeDelete: Slot<(conversation: Conversation) => Promise<unknown>>;
  setBlockChangedNotifier: Slot<(did: Did) => Promise<unknown>>;
  setContactsChangedNotifier: Slot<(did: Did) => Promise<unknown>>;
  setPrefCommittedNotifier: Slot<(did: Did) => Promise<unknown>>;
}

/** What the relay service does for them. */
interface RelaySenders {
  send: SendText;
  sendGroup(groupId: string, text: string, reuseSeq?: number): Promise<SendConfirmation>;
  sendPrivacyGroup(groupId: string, text: string, reuseSeq?: number): Promise<SendConfirmation>;

  sendReactionWire: SendReaction;
  sendGroupReactionWire: SendReaction;
  sendPrivacyGroupReactionWire: SendReaction;

  sendEditWire: SendEdit;
  sendGroupEditWire: SendEdit;
  sendPrivacyGroupEditWire(
    groupId: string,
    id: MessageRowId,
    text: string,
    preview?: LinkPreview,
  ): Promise<unknown>;

  sendReceipt(peer: Did, marks: readonly ReceiptMark[], kind: 'read'): Promise<unknown>;
  sendGroupReadReceipt(groupId: string, marks: readonly ReceiptMark[]): Promise<unknown>;
  sendPrivacyGroupRead(
    groupId: string,
    marks: readonly PrivacyReadMark[],
    references: readonly string[],
  ): Promise<unknown>;

  broadcastGroupSystem(groupId: string, text: string): Promise<unknown>;
  broadcastGroupMeetingRecord(groupId: string, meeting: MeetingRecord): Promise<unknown>;
  sendAccountSyncNotice(did: Did, scope: AccountSyncScope): Promise<unknown>;

  retryDecrypt(peer: Did): Promise<unknown>;
  pullPeerNow(peer: Did): Promise<unknown>;
  pullGroupNow(groupId: string): Promise<unknown>;
  /** Unlike the other two, these fail when the store can't be asked. */
  pullPeer(peer: Did): Promise<unknown>;
  pullGroup(groupId: string): Promise<unknown>;
}

type SendReaction = (
  target: string,
  id: MessageRowId,
  emoji: string,
  change: Change,
) => Promise<unknown>;

type SendEdit = (
  target: string,
  id: MessageRowId,
  text: string,
  anchorHlc?: HlcStamp,
  preview?: LinkPreview,
) => Promise<unknown>;

/** Lets the chat store send while messaging runs. */
export function createChatStoreSenders(slots: SenderSlots, relay: RelaySenders) {
  function bindSenders(): void {
    slots.setMessageSender(relay.send);
    slots.setBlockChangedNotifier((did) =>
      relay.sendAccountSyncNotice(did, AccountSyncScope.ACCOUNT_SYNC_SCOPE_BLOCKS),
    );
    slots.setContactsChangedNotifier((did) =>
      relay.sendAccountSyncNotice(did, AccountSyncScope.ACCOUNT_SYNC_SCOPE_CONTACTS),
    );
    slots.setPrefCommittedNotifier((did) =>
      relay.sendAccountSyncNotice(did, AccountSyncScope.ACCOUNT_SYNC_SCOPE_CONV_PREFS),
    );
    slots.setPeerPullHandler(({ did, groupId }) => {
      if (groupId) void relay.pullGroupNow(groupId);
      else if (did) void relay.pullPeerNow(did);
    });
    slots.setReactionSender((target, ...reaction) => {
      if ('privacyGroupId' in target) {
        return relay.sendPrivacyGroupReactionWire(target.privacyGroupId, ...reaction);
      }
      if ('groupId' in target) return relay.sendGroupReactionWire(target.groupId, ...reaction);
      return relay.sendReactionWire(target.peerDid, ...reaction);
    });
    slots.setEditSender((target, id, text, anchorHlc, preview) => {
      if ('privacyGroupId' in target) {
        return relay.sendPrivacyGroupEditWire(target.privacyGroupId, id, text, preview);
      }
      if ('groupId' in target) {
        return relay.sendGroupEditWire(target.groupId, id, text, anchorHlc, preview);
      }
      return relay.sendEditWire(target.peerDid, id, text, anchorHlc, preview);
    });
    slots.setReadReceiptSender((peer, marks) => relay.sendReceipt(peer, marks, 'read'));
    slots.setRetryHandler((peer) => void relay.retryDecrypt(peer));
    slots.setCatchUpBeforeDelete(async ({ did, groupId }) => {
      if (groupId) await relay.pullGroup(groupId);
      else if (did) await relay.pullPeer(did);
    });
    slots.setGroupMessageSender((groupId, text, options) =>
      relay.sendGroup(groupId, text, options?.reuseSeq),
    );
    slots.setPrivacyGroupMessageSender((groupId, text, options) =>
      relay.sendPrivacyGroup(groupId, text, options?.reuseSeq),
    );
    slots.setGroupReadReceiptSender((...receipt) => relay.sendGroupReadReceipt(...receipt));
    slots.setPrivacyGroupReadReceiptSender((...receipt) => relay.sendPrivacyGroupRead(...receipt));
    slots.setGroupSystemBroadcaster((...line) => void relay.broadcastGroupSystem(...line));
    slots.setGroupMeetingRecordBroadcaster(
      (...record) => void relay.broadcastGroupMeetingRecord(...record),
    );
  }

  /** The others stay: they find out themselves that nothing runs, and do what they can without. */
  function unbindSenders(): void {
    slots.setMessageSender(null);
    slots.setBlockChangedNotifier(null);
    slots.setContactsChangedNotifier(null);
    slots.setPrefCommittedNotifier(null);
    slots.setPeerPullHandler(null);
    slots.setReactionSender(null);
    slots.setEditSender(null);
    slots.setReadReceiptSender(null);
    slots.setRetryHandler(null);
    slots.setGroupMessageSender(null);
    slots.setPrivacyGroupMessageSender(null);
    slots.setPrivacyGroupReadReceiptSender(null);
  }

  return { bindSenders, unbindSenders };
}
