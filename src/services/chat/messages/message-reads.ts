import type { MessageCommands } from '@/core/message-commands';
import type { MessageState } from '@/core/message-state';
import { type Did, didHex } from '@/lib/did';
import type { PrivacyPrefs } from '@/services/account/privacy-requests';
import type { Conversation } from '@/services/chat/chat-records';
import { watermarkFor, watermarkForMarkUnread, withUnread } from '@/services/chat/unread';
import { conversationById } from './in-memory';
import { createReadReceipts, type ReadReceiptPorts } from './read-receipts';

/** What is read while it arrives may be told together, so late at most. */
const SHARE_MS = 1000;

interface MessageReadPorts extends ReadReceiptPorts {
  /** Empty when nobody is signed in. */
  accountDid(): Did;
  /** False until the blocks were read from the store. */
  blockListReady(account: Did): boolean;
  isBlocked(peer: Did): boolean;
  isContact(peer: Did): boolean;
  privacy(): PrivacyPrefs;
  /** False while those are the defaults, or perhaps no longer what the user wants. */
  privacyKnown(): boolean;
  /** Tells of every change, and of their loading. */
  subscribePrivacy(listener: () => void): () => void;
  /** Needed only where loading them has failed before. */
  loadPrivacy(): void;
  /** Asks the store for what the relay didn't bring. */
  pullConversation(conversation: Conversation): void;
  /** Lets memory go of most of a long conversation. */
  leaveNewest(conversationId: string): void;
  /** Tells the identity's other devices. */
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

/** What was read, and who gets to know. */
export function createMessageReads(state: MessageState, ports: MessageReadPorts) {
  const receipts = createReadReceipts(state, ports);
  /** As they were read, while nobody knew yet whether the authors may learn of it. */
  const held = new Map<string, Conversation>();
  /** As they were read while their messages arrived, which the authors and own devices have yet to learn. */
  const unshared = new Map<string, Conversation>();

  function setWatermark({ id }: Conversation, lastReadTs: number): void {
    state.replace(id, (conversation) => withUnread({ ...conversation, lastReadTs }));
    state.persistConversation(id);
  }

  function allowsIncomingMsg(peer: Did): boolean {
    const account = ports.accountDid();
    if (account && !ports.blockListReady(account)) return false;
    if (ports.isBlocked(peer)) return false;
    const { whoCanMsg, msgAllowlist } = ports.privacy();
    if (whoCanMsg === 'anyone') return true;
    if (whoCanMsg === 'contacts') return ports.isContact(peer);
    return msgAllowlist.some((did) => didHex(did) === didHex(peer));
  }

  /** Whoever may not write doesn't learn either that they were read. */
  function fireReadReceipt(conversation: Conversation): void {
    if (!ports.privacyKnown()) hold(conversation);
    else if (ports.privacy().hideReadReceipt) return;
    else if (conversation.kind === 'group') void receipts.group(conversation);
    else if (conversation.kind === 'privacy') receipts.privateGroup(conversation);
    else if (allowsIncomingMsg(conversation.did)) receipts.direct(conversation);
  }

  function hold(conversation: Conversation): void {
    const isFirst = held.size === 0;
    held.set(conversation.id, conversation);
    ports.loadPrivacy();
    if (!isFirst) return;
    const end = ports.subscribePrivacy(() => {
      if (!ports.privacyKnown()) return;
      end();
      const read = [...held.values()];
      held.clear();
      // Another identity may have come, or the conversation gone.
      for (const each of read) if (conversationById(state, each.id)) fireReadReceipt(each);
    });
  }

  /** For what arrives in the open conversation, whose watermark has risen with it. */
  function noteReadOnArrival(conversation: Conversation): void {
    if (unshared.size === 0) setTimeout(shareRead, SHARE_MS);
    const isFirst = !unshared.has(conversation.id);
    unshared.set(conversation.id, conversation);
    // In a talk each text has its tick at once. Of a burst there would be hundreds, and own texts wait.
    if (isFirst) fireReadReceipt(conversation);
  }

  function shareRead(): void {
    const read = [...unshared.values()];
    unshared.clear();
    for (const each of read) {
      const current = conversationById(state, each.id);
      if (!current) continue;
      ports.advanceReadWatermark(current, current.lastReadTs ?? 0);
      // What came since may be unread.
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
    // Also when nothing is new here: the app may have ended before it told of what was read on arrival.
    ports.advanceReadWatermark(conversation, watermark);
    if (sendReceipt) fireReadReceipt(conversation);
  }

  const commands: Commands = {
    setActiveConversation(id) {
      const left = state.activeConversationId;
      state.activeConversationId = id;
      // One that another lies above is still drawn.
      if (id === null) return left === null ? undefined : ports.leaveNewest(left);
      markRead(id);
      const conversation = conversationById(state, id);
      if (conversation) ports.pullConversation(conversation);
    },

    onAppForeground() {
      if (state.activeConversationId !== null) markRead(state.activeConversationId);
    },

    markRead,

    /** Only here: other devices and the peer aren't told. */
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

/** Up to where all is read with those in memory. Unread ones may lie before them, even if all are own. */
const readBefore = ({ messages: [oldest], lastReadTs = 0, unreadBefore }: Conversation): number =>
  oldest && unreadBefore ? Math.max(lastReadTs, oldest.ts) : lastReadTs;
