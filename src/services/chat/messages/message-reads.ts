import type { MessageCommands } from '@/core/message-commands';
import type { MessageState } from '@/core/message-state';
import { type Did, didHex } from '@/lib/did';
import type { PrivacyPrefs } from '@/services/account/privacy-requests';
import type { Conversation } from '@/services/chat/chat-records';
import { watermarkFor, watermarkForMarkUnread, withUnread } from '@/services/chat/unread';
import { conversationById } from './in-memory';
import { createReadReceipts, type ReadReceiptPorts } from './read-receipts';

/**
 * When several messages in a row are read on arrival, those after the first share a read receipt
 * that is sent after this time.
 */
const SHARE_MS = 1000;

interface MessageReadPorts extends ReadReceiptPorts {
  /** The signed-in identity, or an empty text if there is none. */
  accountDid(): Did;
  /** False until the account's blocked people are loaded. */
  blockListReady(account: Did): boolean;
  isBlocked(peer: Did, sentAt?: number): boolean;
  isContact(peer: Did): boolean;
  privacy(): PrivacyPrefs;
  /**
   * Whether the privacy settings are loaded and aren't being loaded again. Otherwise `privacy` may
   * return outdated ones or the defaults.
   */
  privacyKnown(): boolean;
  /** Calls the listener after every change of the privacy settings, and when they are loaded. */
  subscribePrivacy(listener: () => void): () => void;
  /** Loads the privacy settings again if an earlier attempt has failed. */
  loadPrivacy(): void;
  /** Fetches from the store what the relay didn't deliver. */
  pullConversation(conversation: Conversation): void;
  /** Removes all but the newest messages of a long conversation from memory. */
  leaveNewest(conversationId: string): void;
  /** Reports the read position to the identity's other devices. */
  advanceReadWatermark(conversation: Conversation, ts: number): void;
}

type Commands = Pick<
  MessageCommands,
  | 'setActiveConversation'
  | 'onAppForeground'
  | 'markRead'
  | 'markUnread'
  | 'allowsIncomingMsg'
  | 'allowsReceipt'
>;

/** Tracks what the user has read, and decides who is told. */
export function createMessageReads(state: MessageState, ports: MessageReadPorts) {
  const receipts = createReadReceipts(ports);
  /**
   * Conversations with messages that were read on arrival. `shareRead` will tell this to the
   * authors and to the user's other devices.
   */
  const unshared = new Map<string, Conversation>();
  /** End the waits of conversations whose read receipts need the privacy settings first. */
  const endWait = new Map<string, () => void>();

  function setWatermark({ id }: Conversation, lastReadTs: number): void {
    state.replace(id, (conversation) => withUnread({ ...conversation, lastReadTs }));
    state.persistConversation(id);
  }

  function allowsIncomingMsg(peer: Did, sentAt?: number): boolean {
    const account = ports.accountDid();
    if (account && !ports.blockListReady(account)) return false;
    if (ports.isBlocked(peer, sentAt)) return false;
    const { whoCanMsg, msgAllowlist } = ports.privacy();
    if (whoCanMsg === 'anyone') return true;
    if (whoCanMsg === 'contacts') return ports.isContact(peer);
    return msgAllowlist.some((did) => didHex(did) === didHex(peer));
  }

  /**
   * Sends read receipts for a conversation, unless the user hides them or the peer may not write to
   * the user.
   */
  function fireReadReceipt(conversation: Conversation): void {
    if (!ports.privacyKnown()) fireOncePrivacyIsKnown(conversation);
    else if (ports.privacy().hideReadReceipt) return;
    else if (conversation.kind === 'group') void receipts.group(conversation);
    else if (conversation.kind === 'privacy') receipts.privateGroup(conversation);
    else if (allowsIncomingMsg(conversation.did)) receipts.direct(conversation);
  }

  function fireOncePrivacyIsKnown(conversation: Conversation): void {
    ports.loadPrivacy();
    // The new receipt also covers what an earlier one that still waits would tell.
    endWait.get(conversation.id)?.();
    const end = ports.subscribePrivacy(() => {
      if (!ports.privacyKnown()) return;
      end();
      // While the settings were loading, the user may have deleted the conversation or switched to
      // another identity.
      if (conversationById(state, conversation.id)) fireReadReceipt(conversation);
    });
    endWait.set(conversation.id, end);
  }

  /**
   * Tells the author and the own devices that a message was read when it arrived, because its
   * conversation was open.
   */
  function noteReadOnArrival(conversation: Conversation): void {
    if (unshared.size === 0) setTimeout(shareRead, SHARE_MS);
    const isFirst = !unshared.has(conversation.id);
    unshared.set(conversation.id, conversation);
    // The first message gets its receipt at once. In a burst the others share one, because hundreds
    // of receipts would hold up the user's own texts.
    if (isFirst) fireReadReceipt(conversation);
  }

  function shareRead(): void {
    const read = [...unshared.values()];
    unshared.clear();
    for (const each of read) {
      const current = conversationById(state, each.id);
      if (!current) continue;
      ports.advanceReadWatermark(current, current.lastReadTs ?? 0);
      // The receipt is made from the conversation as it was when it was read, because messages that
      // arrived since may be unread.
      fireReadReceipt(each);
    }
  }

  function markRead(id: string, { sendReceipt = true } = {}): void {
    const conversation = conversationById(state, id);
    if (!conversation) return;
    const watermark = watermarkFor(conversation.messages, readBefore(conversation));
    if (conversation.unread > 0 || watermark !== (conversation.lastReadTs ?? 0)) {
      setWatermark(conversation, watermark);
    }
    // Tells the user's other devices the read position even if it hasn't changed here: the app may
    // have ended before it told them of messages that were read on arrival.
    ports.advanceReadWatermark(conversation, watermark);
    if (sendReceipt) fireReadReceipt(conversation);
  }

  const commands: Commands = {
    setActiveConversation(id) {
      const left = state.activeConversationId;
      state.activeConversationId = id;
      // Closing a conversation removes its older messages from memory. They stay if another
      // conversation opens on top, because the screen below still shows them.
      if (id === null) return left === null ? undefined : ports.leaveNewest(left);
      markRead(id);
      const conversation = conversationById(state, id);
      if (conversation) ports.pullConversation(conversation);
    },

    onAppForeground() {
      if (state.activeConversationId !== null) markRead(state.activeConversationId);
    },

    markRead,

    /**
     * Marks a conversation as unread on this device. The other devices and the peer aren't told.
     */
    markUnread(id) {
      const conversation = conversationById(state, id);
      const watermark = conversation && watermarkForMarkUnread(conversation.messages);
      if (!conversation || typeof watermark !== 'number') return false;
      setWatermark(conversation, watermark);
      return true;
    },

    allowsIncomingMsg,

    allowsReceipt(peer, kind) {
      const tellsRead = ports.privacyKnown() && !ports.privacy().hideReadReceipt;
      return allowsIncomingMsg(peer) && (kind === 'delivered' || tellsRead);
    },
  };

  return { ...commands, noteReadOnArrival };
}

/**
 * The earliest read position that a conversation can have after the user has opened it. Messages
 * older than those in memory then count as read, even if the user never saw them.
 */
const readBefore = ({ messages: [oldest], lastReadTs = 0, unreadBefore }: Conversation): number =>
  oldest && unreadBefore ? Math.max(lastReadTs, oldest.ts) : lastReadTs;
