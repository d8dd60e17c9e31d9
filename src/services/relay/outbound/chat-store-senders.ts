import { canonicalDid, type Did } from '@/lib/did';
import type * as PrefNotice from '@/services/account/pref-notice';
import type * as ContactService from '@/services/contacts/contact-service';
import type { GroupFlows } from '@/services/relay/groups/group-flows';
import type { InboundRecovery } from '@/services/relay/inbound/inbound-recovery';
import type { MessageLifecycle } from '@/services/relay/lifecycle/message-lifecycle';
import { AccountSyncScope } from '@/services/wire/gen/common-v1-message';
import type * as ChatStore from '@/state/chats';
import { createLostTextFinder } from './lost-text-finder';
import type { RelaySending } from './relay-sending';

/**
 * `chatStore`, `contactService` and `prefNotice` are given the functions with which they send. When
 * messaging stops, most of these functions are taken away again.
 */
interface ChatStoreSendersPorts {
  chatStore: typeof ChatStore;
  contactService: Pick<
    typeof ContactService,
    'setBlockChangedNotifier' | 'setContactsChangedNotifier'
  >;
  prefNotice: Pick<typeof PrefNotice, 'setPrefCommittedNotifier'>;

  sending: RelaySending;
  groups: GroupFlows;
  lifecycle: Pick<MessageLifecycle, 'pullPeerNow' | 'pullGroupNow' | 'session' | 'sameAccount'>;
  recovery: Pick<InboundRecovery, 'retryDecrypt'>;
  /**
   * Fetches a person's new messages from the store. Fails if the store can't be asked, unlike
   * `pullPeerNow`.
   */
  pullPeer(peer: Did): Promise<void>;
}

export type ChatStoreSenders = ReturnType<typeof createChatStoreSenders>;

/**
 * Returns two functions: `bindSenders` lets the chat store send, and is called when messaging
 * starts. `unbindSenders` ends that when messaging stops.
 */
export function createChatStoreSenders(ports: ChatStoreSendersPorts) {
  const { chatStore, contactService, prefNotice, sending, groups, lifecycle, recovery } = ports;

  function bindSenders(): void {
    chatStore.setMessageSender((peer, ...message) => sending.send(canonicalDid(peer), ...message));
    contactService.setBlockChangedNotifier((did) =>
      sending.sendAccountSyncNotice(did, AccountSyncScope.ACCOUNT_SYNC_SCOPE_BLOCKS),
    );
    contactService.setContactsChangedNotifier((did) =>
      sending.sendAccountSyncNotice(did, AccountSyncScope.ACCOUNT_SYNC_SCOPE_CONTACTS),
    );
    prefNotice.setPrefCommittedNotifier(sending.sendAccountSyncNotice);
    chatStore.setPeerPullHandler(({ did, groupId }) => {
      if (groupId) void lifecycle.pullGroupNow(groupId);
      else if (did) void lifecycle.pullPeerNow(did);
    });
    chatStore.setReactionSender((target, ...reaction) => {
      if ('privacyGroupId' in target) {
        return groups.sendPrivacyGroupReactionWire(target.privacyGroupId, ...reaction);
      }
      if ('groupId' in target) return groups.sendGroupReactionWire(target.groupId, ...reaction);
      return sending.sendReactionWire(target.peerDid, ...reaction);
    });
    chatStore.setEditSender((target, id, text, anchorHlc, preview, editedAt) => {
      if ('privacyGroupId' in target) {
        return groups.sendPrivacyGroupEditWire(
          ...([target.privacyGroupId, id, text, preview, editedAt] as const),
        );
      }
      if ('groupId' in target) {
        return groups.sendGroupEditWire(target.groupId, id, text, anchorHlc, preview, editedAt);
      }
      return sending.sendEditWire(target.peerDid, id, text, anchorHlc, preview, editedAt);
    });
    chatStore.setLostTextFinder(createLostTextFinder(lifecycle));
    chatStore.setReadReceiptSender((peer, marks) => sending.sendReceipt(peer, marks, 'read'));
    chatStore.setRetryHandler((peer) => void recovery.retryDecrypt(peer));
    chatStore.setCatchUpBeforeDelete(async ({ did, groupId }) => {
      if (groupId) await groups.pullForDeletion(groupId);
      else if (did) await ports.pullPeer(did);
    });
    chatStore.setGroupMessageSender((...message) => groups.sendGroup(...message));
    chatStore.setPrivacyGroupMessageSender((...message) => groups.sendPrivacyGroup(...message));
    chatStore.setGroupReadReceiptSender((...receipt) => groups.sendGroupReadReceipt(...receipt));
    chatStore.setPrivacyGroupReadReceiptSender((...receipt) =>
      groups.sendPrivacyGroupRead(...receipt),
    );
    chatStore.setGroupSystemBroadcaster((...line) => void groups.broadcastGroupSystem(...line));
    chatStore.setGroupMeetingRecordBroadcaster((...record) =>
      groups.broadcastGroupMeetingRecord(...record),
    );
  }

  /**
   * Takes away the functions that `bindSenders` has set. Some stay, because they check themselves
   * whether messaging runs.
   */
  function unbindSenders(): void {
    chatStore.setMessageSender(null);
    contactService.setBlockChangedNotifier(null);
    contactService.setContactsChangedNotifier(null);
    prefNotice.setPrefCommittedNotifier(null);
    chatStore.setPeerPullHandler(null);
    chatStore.setLostTextFinder(null);
    chatStore.setReactionSender(null);
    chatStore.setEditSender(null);
    chatStore.setReadReceiptSender(null);
    chatStore.setRetryHandler(null);
    chatStore.setGroupMessageSender(null);
    chatStore.setPrivacyGroupMessageSender(null);
    chatStore.setGroupReadReceiptSender(null);
    chatStore.setPrivacyGroupReadReceiptSender(null);
  }

  return { bindSenders, unbindSenders };
}
