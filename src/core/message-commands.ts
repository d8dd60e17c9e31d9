import type { Did } from '@/lib/did';
import type { CallRecordEntry } from '@/services/chat/call-timeline';
import type {
  ChatMessage,
  MeetingRecord,
  MessageOrder,
  MessageRowId,
} from '@/services/chat/chat-records';
import type { FrameMediaRef, MediaItem } from '@/services/chat/codecs/media-items';
import type { ReceiptExclusions, ReceiptMark } from '@/services/chat/codecs/payloads';
import type { LinkPreview } from '@/services/chat/link-preview';
import type {
  AlbumItem,
  MediaSendMeta,
  MediaSendResult,
} from '@/services/media/sending/media-outgoing-types';

/**
 * All commands that the app can give to the message services. Each service registers its commands
 * in `MessageState`, so that callers only need to know this list.
 */
export interface MessageCommands
  extends RelayCommands,
    ChatCommands,
    FileCommands,
    ImageCommands,
    VideoCommands {}

/**
 * The commands of one service, which has to register all of them. If a command is renamed, the
 * compiler reports the service that still uses the old name.
 */
export type CommandShare =
  RelayCommands | ChatCommands | FileCommands | ImageCommands | VideoCommands;

interface ChatCommands
  extends SendingCommands,
    ReadingCommands,
    MutationCommands,
    IncomingCommands,
    StorageCommands,
    ConversationCommands,
    RecordCommands {}

interface RelayCommands {
  reconnect(transport: object): Promise<void>;
  /**
   * Returns the number of new 1:1 messages, or -1 if messages may still be missing, for example
   * because a store didn't answer. While another full sync runs, it does nothing and returns -1.
   * With `afterCurrent`, it waits for that one to end, then runs, and counts the messages of both.
   */
  syncOffline(options?: { afterCurrent?: boolean }): Promise<number>;
  pullPeerNow(peer: Did): Promise<void>;
  pullGroupNow(groupId: string): Promise<void>;
  /**
   * Fetches the conversation that a push names, and returns the number of new messages, which is
   * always 0 for a group. -1: some may still be missing. null: the caller has to start a full sync.
   * While a full sync runs, it fetches nothing and returns -1, unless `afterCurrent` is set.
   */
  pullForPush(
    target: { peerDid: Did } | { groupAddrHex: string },
    options?: { afterCurrent?: boolean },
  ): Promise<number | null>;
  refreshRealtime(reason: string): Promise<void>;
  refreshRealtimeIfLost(reason: string): Promise<void>;
  /**
   * Switches messaging to the identity that is signed in now. `transport` is the connection to the
   * relays.
   */
  onMessageAccountChanged(transport: object): Promise<void>;
  stopMessaging(): Promise<void>;
  /**
   * Handles a call's message that a push has delivered. Returns whether the call's meeting is known
   * now.
   */
  ingestPushedCall(payload: Uint8Array, ref: string): Promise<boolean>;
  settleReceipts(timeoutMs: number): Promise<void>;
}

interface SendOptions {
  ts?: number;
  /**
   * The message's place in the chat. For a translated text it was taken when the user pressed send,
   * before the translation.
   */
  order?: MessageOrder;
  /** The text as the user wrote it, before it was translated. */
  originalText?: string;
  translatedFrom?: string;
}

type SendText = (conversationId: string, text: string, options?: SendOptions) => void;

/** These commands don't tell whether the message has been sent. Its status shows that. */
interface SendingCommands {
  sendMessage: SendText;
  sendGroupMessage: SendText;
  sendMessageAutoTranslate(
    conversationId: string,
    text: string,
    translate: (text: string) => Promise<{ translation: string; srcLang: string }>,
    send: SendText,
    onError?: (error: unknown) => void,
  ): void;
  sendMediaMessage(
    conversationId: string,
    uri: string,
    mime: string,
    width?: number,
    height?: number,
    details?: MediaSendMeta,
  ): Promise<MediaSendResult>;
  sendAlbumMessage(
    conversationId: string,
    items: readonly AlbumItem[],
    caption?: string,
  ): Promise<MediaSendResult>;
  /** `seq` is the sequence number that an earlier attempt has already used. */
  resend(conversationId: string, id: MessageRowId, seq?: number): void;
  retryUndecryptable(conversationId: string): void;
  deleteMessageLocal(conversationId: string, id: MessageRowId): void;
  resumeOutbox(): Promise<void>;
  stopOutbox(): void;
  /** Call this when the phone is online again. */
  flushOutbox(): Promise<void>;
  flushOutboxForGroup(groupId: string): Promise<void>;
}

interface ReadingCommands {
  /** Also marks the conversation as read, because it is on screen. */
  setActiveConversation(conversationId: string | null): void;
  onAppForeground(): void;
  markRead(conversationId: string, options?: { sendReceipt?: boolean }): void;
  /** Returns false if the conversation has no message that can be unread. */
  markUnread(conversationId: string): boolean;
  /** `sentAt` is the time of a message. Without it, the answer is for new ones. */
  allowsIncomingMsg(sender: Did, sentAt?: number): boolean;
  /** Whether the peer may be told that a message was delivered or read. */
  allowsReceipt(peer: Did, kind: 'delivered' | 'read'): boolean;
}

type EditArguments = [
  id: MessageRowId,
  text: string,
  editedAt: number,
  editor: { did?: Did; deviceHex?: string; privacy?: boolean },
  preview?: LinkPreview,
];

/** `reactor` is "me", a DID, or a member's signing key in a private group. */
type ReactionArguments = [id: MessageRowId, reactor: string, emoji: string, op: 'add' | 'remove'];

interface MutationCommands {
  /** Returns whether the text was changed. */
  editMessage(conversationId: string, id: MessageRowId, text: string): boolean;
  /** Adds the user's reaction, or removes it if it is there. Returns whether it is there now. */
  sendReaction(conversationId: string, id: MessageRowId, emoji: string): boolean;
  applyIncomingEdit(conversationId: string, ...edit: EditArguments): void;
  applyIncomingEditByPeer(peer: Did, ...edit: EditArguments): void;
  applyIncomingGroupEdit(groupId: string, ...edit: EditArguments): void;
  applyIncomingReaction(peer: Did, ...reaction: ReactionArguments): void;
  applyIncomingGroupReaction(groupId: string, ...reaction: ReactionArguments): void;
}

interface IncomingMessage {
  id: MessageRowId;
  text: string;
  ts: number;
  order: MessageOrder;
}

interface IncomingCommands {
  appendIncomingMessage(
    peer: Did,
    message: IncomingMessage & {
      ref?: string;
      /** When the store got the message, by its own clock. Undefined if the message came live. */
      storedAt?: number | undefined;
    },
  ): 'accepted' | 'rejected';
  /** Adds a message that another device of this identity has sent. */
  appendSyncedSent(peer: Did, message: IncomingMessage & { seq: number }): void;
  appendUndecryptable(
    peer: Did,
    message: { id: MessageRowId; ts: number; order?: MessageOrder },
  ): void;
  appendIncomingGroupMessage(
    groupId: string,
    message: IncomingMessage &
      Pick<ChatMessage, 'senderDid' | 'senderSignPub' | 'pseudonym' | 'system' | 'meeting'> & {
        fromMe?: boolean;
        /**
         * Whether the message came over the relay, which accepts messages from anybody. The group's
         * store may still refuse it.
         */
        isLive?: boolean;
      },
    groupName?: string,
  ): void;
  /**
   * Takes a received text out of the chat because the group's store seems to have refused it. The
   * text reappears if it arrives again, or with `returnTexts`.
   */
  setTextAside(conversationId: string, id: MessageRowId): void;
  textsSetAside(conversationId: string): Promise<ChatMessage[]>;
  /** Shows texts again that `setTextAside` has taken out of the chat. They don't count as new. */
  returnTexts(conversationId: string, ids: readonly MessageRowId[]): Promise<void>;
  markSentDelivered(
    peer: Did,
    marks: readonly ReceiptMark[],
    exclusions?: ReceiptExclusions | null,
  ): void;
  markSentRead(
    peer: Did,
    marks: readonly ReceiptMark[],
    exclusions?: ReceiptExclusions | null,
  ): void;
  markGroupSentRead(
    groupId: string,
    marks: readonly ReceiptMark[],
    references?: readonly string[],
  ): void;
  /**
   * Looks for texts that a relay has lost, and sends them again. Call it after all new messages were
   * fetched.
   */
  reviewSentTexts(): void;
}

interface StorageCommands {
  isPersistReady(): boolean;
  /**
   * Waits until changed messages are written to the database. Returns false if some have to be
   * written again later, for example because the disk is full.
   */
  isAllWritten(): Promise<boolean>;
  loadChatForDid(did: Did): Promise<void>;
  loadOlderMessages(conversationId: string, until?: string): Promise<void>;
}

interface ConversationCommands {
  /** Returns the id of the existing or new conversation. */
  addConversation(peer: Did, name?: string): string;
  addGroupConversation(groupId: string, name: string, kind?: 'group' | 'privacy'): string;
  updateRemark(conversationId: string, name: string): void;
  removeConversation(conversationId: string): void;
  removeGroupConversationIfEmpty(groupId: string): Promise<boolean>;
  setConversationMuted(conversationId: string, muted: boolean, until?: number): void;
  migrateLegacyPrefs(groups: readonly object[]): Promise<void>;
  conversationIdForGroup(groupId: string): string | undefined;
  /** Returns the key under which the conversation's preferences are stored. */
  conversationSessionId(conversationId: string): string | null;
}

interface RecordCommands {
  appendCallRecord(peer: Did, call: CallRecordEntry): Promise<void>;
  /** Without `time`, the message gets the current time. */
  appendSystemMessage(conversationId: string, text: string, time?: number): void;
  appendMeetingRecord(conversationId: string, meeting: MeetingRecord): void;
  appendLocalGroupSystemMessage(groupId: string, text: string): void;
}

interface LoadOptions {
  signal?: AbortSignal;
  /** Gets the progress of the download, from 0 to 1. */
  onProgress?(progress: number): void;
}

interface CoverOptions {
  attempts?: number;
  signal?: AbortSignal;
}

// Most commands in the next three interfaces work with decrypted copies of media files on this
// device.

export interface FileCommands {
  resolveFileUri(
    source: MediaItem | FrameMediaRef,
    name: string,
    localUri?: string,
    options?: LoadOptions,
  ): Promise<string>;
  shareFile(
    source: MediaItem | FrameMediaRef,
    uri: string,
    name: string,
    fallbackName: string,
    mime: string,
    signal?: AbortSignal,
  ): Promise<void>;
}

export interface ImageCommands {
  /**
   * Returns null if neither `ref` nor `localUri` is given, or if `download` is false and the
   * picture of `ref` isn't on this device. Without `ref`, fails if the file at `localUri` is gone.
   */
  resolveImageUri(
    ref: FrameMediaRef | undefined,
    localUri?: string,
    options?: LoadOptions & { download?: boolean; isSmall?: boolean },
  ): Promise<string | null>;
  invalidateImage(ref: FrameMediaRef): Promise<void>;
}

export interface VideoCommands {
  readableVideoUri(uri: string): Promise<string | null>;
  cachedVideoUri(video: MediaItem): Promise<string | null>;
  invalidateVideoCache(video: MediaItem): Promise<void>;
  resolveVideoUri(video: MediaItem, onProgress?: (progress: number) => void): Promise<string>;
  resolveAlbumVideoCover(
    uri: string,
    modificationTime: number,
    options?: CoverOptions,
  ): Promise<string>;
  pruneAlbumCovers(): Promise<void>;
  resolveVideoCover(uri: string, options?: CoverOptions): Promise<string>;
}
