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
 * Everything that the app may ask of the message domain. Each service puts its share into the table
 * of `MessageState`, so that whoever calls knows only this list.
 */
export interface MessageCommands
  extends RelayCommands,
    ChatCommands,
    FileCommands,
    ImageCommands,
    VideoCommands {}

/** What one service binds. It has to be whole, so the compiler finds a command that was renamed. */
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
  /** The number of messages that came in, or -1 when the sync was refused. */
  syncOffline(options?: { afterCurrent?: boolean }): Promise<number>;
  pullPeerNow(peer: Did): Promise<void>;
  pullGroupNow(groupId: string): Promise<void>;
  /**
   * Fetches one conversation, with `afterCurrent` also beside a sync of everybody. -1 when more may be to
   * come, null when there is nobody to pull for.
   */
  pullForPush(
    target: { peerDid: Did } | { groupAddrHex: string },
    options?: { afterCurrent?: boolean },
  ): Promise<number | null>;
  refreshRealtime(reason: string): Promise<void>;
  refreshRealtimeIfLost(reason: string): Promise<void>;
  /** Moves messaging to the account of the current device session. */
  onMessageAccountChanged(transport: object): Promise<void>;
  stopMessaging(): Promise<void>;
  /** Whether the call's reference now leads to a meeting. */
  ingestPushedCall(payload: Uint8Array, ref: string): Promise<boolean>;
  settleReceipts(timeoutMs: number): Promise<void>;
}

interface SendOptions {
  ts?: number;
  /** The place of the draft that the text was translated from. */
  order?: MessageOrder;
  /** What was written before it was translated, and its language. */
  originalText?: string;
  translatedFrom?: string;
}

type SendText = (conversationId: string, text: string, options?: SendOptions) => void;

/** The outcome of a message shows in its status. */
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
  /** Uses a sequence number again that an earlier attempt took. */
  resend(conversationId: string, id: MessageRowId, seq?: number): void;
  retryUndecryptable(conversationId: string): void;
  deleteMessageLocal(conversationId: string, id: MessageRowId): void;
  resumeOutbox(): Promise<void>;
  stopOutbox(): void;
  /** The phone has a connection again. */
  flushOutbox(): Promise<void>;
  flushOutboxForGroup(groupId: string): Promise<void>;
}

interface ReadingCommands {
  /** The conversation on screen is read at once. */
  setActiveConversation(conversationId: string | null): void;
  onAppForeground(): void;
  markRead(conversationId: string, options?: { sendReceipt?: boolean }): void;
  /** Whether anything changed. */
  markUnread(conversationId: string): boolean;
  allowsIncomingMsg(sender: Did): boolean;
  /** Whether a peer may learn that a message arrived, or was read. */
  allowsReceipt(peer: Did, kind: 'delivered' | 'read'): boolean;
}

type EditArguments = [
  id: MessageRowId,
  text: string,
  editedAt: number,
  editor: { did?: Did; deviceHex?: string; privacy?: boolean },
  preview?: LinkPreview,
];

/** Who reacted: "me", a DID, or a signing key of a private group. */
type ReactionArguments = [id: MessageRowId, reactor: string, emoji: string, op: 'add' | 'remove'];

interface MutationCommands {
  /** Whether the message has a new text. */
  editMessage(conversationId: string, id: MessageRowId, text: string): boolean;
  /** Whether the emoji is on the message now. */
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
    message: IncomingMessage & { ref?: string },
  ): 'accepted' | 'rejected';
  /** A message that another device of this identity sent. */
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
        /** Straight from the relay, which takes what anybody writes. No store has looked at it yet. */
        isLive?: boolean;
      },
    groupName?: string,
  ): void;
  /** For a text that its group has refused. If it is sent again, it comes back. */
  dropRefusedMessage(conversationId: string, id: MessageRowId): void;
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
}

interface StorageCommands {
  isPersistReady(): boolean;
  /** Waits for the writes of messages. False while a full disk keeps some of them out. */
  isAllWritten(): Promise<boolean>;
  loadChatForDid(did: Did): Promise<void>;
  loadOlderMessages(conversationId: string, until?: string): Promise<void>;
}

interface ConversationCommands {
  /** The id of the existing or new conversation. */
  addConversation(peer: Did, name?: string): string;
  addGroupConversation(groupId: string, name: string, kind?: 'group' | 'privacy'): string;
  updateRemark(conversationId: string, name: string): void;
  removeConversation(conversationId: string): void;
  removeGroupConversationIfEmpty(groupId: string): Promise<boolean>;
  setConversationMuted(conversationId: string, muted: boolean, until?: number): void;
  migrateLegacyPrefs(groups: readonly object[]): Promise<void>;
  conversationIdForGroup(groupId: string): string | undefined;
  /** The key of its preferences. */
  conversationSessionId(conversationId: string): string | null;
}

interface RecordCommands {
  appendCallRecord(peer: Did, call: CallRecordEntry): Promise<void>;
  /** At that time, or now. */
  appendSystemMessage(conversationId: string, text: string, time?: number): void;
  appendMeetingRecord(conversationId: string, meeting: MeetingRecord): void;
  appendLocalGroupSystemMessage(groupId: string, text: string): void;
}

interface LoadOptions {
  signal?: AbortSignal;
  /** From 0 to 1. */
  onProgress?(progress: number): void;
}

interface CoverOptions {
  attempts?: number;
  signal?: AbortSignal;
}

// The last three give readable, decrypted copies of media on this device.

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
  /** Null when there is no copy and `download` is false. */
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
