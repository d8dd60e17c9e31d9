import type { Did } from '@/lib/did';
import type { Name } from '@/lib/received-values';
import type { LinkPreview } from './link-preview';

/**
 * A message's position among the others. The fields are compared one after another, in this order.
 */
export interface MessageOrder {
  /**
   * Milliseconds of the sender's clock. Calls, meetings and notices, which the app adds to the chat
   * itself, have the time that they show. Messages that wait to be sent have a value that sorts
   * behind all others.
   */
  l: number;
  /** The counter of the sender's clock, for messages within the same millisecond. */
  c: number;
  /**
   * The sending device in hex, or in a private group the first half of the sender's signing key.
   * Calls, meetings, notices and messages that wait to be sent have "~~", which sorts behind all
   * devices.
   */
  dev: string;
  seq: number;
}

/**
 * The status of an own message. Receipts only move it forward, from "sent" to "delivered" to
 * "read".
 */
export type MessageStatus =
  'translating' | 'translateFailed' | 'sending' | 'sent' | 'delivered' | 'read' | 'failed';

/**
 * One of these texts:
 * - prefix, time, "-" and number (`nextLocalId`): made on this device and not sent
 * - sending device, ":" and its sequence number: received or sent. In private groups the
 *   sender's signing key takes the place of the device. If another message already has this id,
 *   "~" and a hash of the text follow
 * - "call:" and the meeting's id: a call
 */
export type MessageRowId = Name<'message'>;

type MediaType = 'audio' | 'video';

export interface CallRecord {
  result:
    | 'answered'
    | 'missed'
    | 'rejected'
    | 'canceled'
    | 'busy'
    | 'answered_elsewhere'
    | 'failed';
  mediaType: MediaType;
  /** How long the people talked. */
  durationMs: number;
  /**
   * Set if the user has answered the call on this device, or had read its record before a more
   * reliable report changed it. The record then never counts as unread.
   */
  handled?: boolean;
  /**
   * How the call ended, according to the most reliable report: of this device, the peer or the
   * media server ("sidecar"). `value` is a `CallTerminal` in JSON.
   */
  terminal?: { origin: 'local' | 'peer' | 'sidecar'; value: unknown };
}

export interface MeetingRecord {
  kind: 'started' | 'ended';
  hostDid: Did;
  /** How long the meeting took. 0 in the record of a meeting's start, like `participants`. */
  durationSec: number;
  participants: number;
  mediaType?: MediaType;
}

export interface ChatMessage {
  id: MessageRowId;
  /** The id that the message had before it was sent: see `lastingIdOf`. Not stored. */
  begunAs?: MessageRowId;
  /** Whether this identity wrote the message, on any of its devices. */
  fromMe: boolean;
  /**
   * What the author typed, or a rich message in the form that `codecs/frame` describes. Empty while
   * the message can't be decrypted.
   */
  text: string;
  ts: number;
  order?: MessageOrder;
  status?: MessageStatus;
  /**
   * The sequence number and device that an own message was sent with. In a private group, the
   * user's signing key takes the place of the device. Receipts refer to them.
   */
  sentSeq?: number;
  sentDev?: string;
  /** The author of a message in a group. */
  senderDid?: Did;
  /** The author's signing key in hex. Only in private groups, like `pseudonym`. */
  senderSignPub?: string;
  pseudonym?: string;
  /** A line that the app wrote, such as "joined". */
  system?: boolean;
  undecryptable?: boolean;
  /** Why sending the message failed. */
  error?: string;
  /**
   * The emojis of each person. The keys are "me", DIDs, or members' signing keys in a private
   * group.
   */
  reactions?: Record<string, string[]>;
  call?: CallRecord;
  meeting?: MeetingRecord;
  editedAt?: number;
  /** The original text, followed by the texts of the latest edits. */
  edits?: { text: string; ts: number }[];
  linkPreview?: LinkPreview;
  /** What the user typed, if an own message was translated before sending. */
  originalText?: string;
  translatedFrom?: string;
  /**
   * `mediaUri` is the local copy of the message's first file, `mediaUris` are those of a whole
   * album.
   */
  mediaUri?: string;
  mediaUris?: string[];
  /**
   * The files to upload. They are kept until the upload is done, so that it can be repeated after a
   * restart.
   */
  pendingMediaUris?: string[];
  /**
   * The sequence number from a failed attempt, which the next attempt uses again. Only set for
   * messages with media, and for texts that a group refused.
   */
  mediaSendSeq?: number;
  /**
   * The next status of an own message that a receipt covers only because a later one has arrived.
   * It waits until the store is known to have the message, because a relay may have lost it.
   */
  covered?: 'delivered' | 'read' | undefined;
  /**
   * Set once this own message was found in the store, or was sent again when it was more than a day
   * old. From its second day on, it then isn't looked for any more. Used only in direct chats.
   */
  lookedFor?: true;
  /** The progress of the upload, from 0 to 0.99. */
  progress?: number;
}

export interface Conversation {
  id: string;
  /**
   * The id that the conversation had before the conversations in the database were loaded. Screens
   * may still ask for it. Not stored.
   */
  begunAs?: string;
  /** A missing kind means "direct". */
  kind?: 'direct' | 'group' | 'privacy';
  /** The peer's DID; empty for groups. */
  did: Did;
  groupId?: string;
  /**
   * The group's name, or what the peer was called when the chat began. Screens show the latter only
   * if they know no other name.
   */
  name?: string;
  unread: number;
  /** The number of unread messages older than those in memory. Not stored. */
  unreadBefore?: number;
  /**
   * In groups, the newest unread messages that mention anybody, not only the user, and are older
   * than those in memory.
   */
  mentionsBefore?: ChatMessage[];
  /** Only messages after this time can be unread. */
  lastReadTs?: number;
  /**
   * A setting of former versions, which is only read to migrate it. The conversation's preferences
   * say whether it is muted.
   */
  muted: boolean;
  /** Oldest first. Older messages may still lie in the database: see `hasMore`. */
  messages: ChatMessage[];
  hasMore: boolean;
}

export interface MessageSearchHit {
  id: MessageRowId;
  convId: string;
  /** The peer's DID; empty for groups. */
  peerDid: Did;
  convName?: string;
  text: string;
  searchText: string;
  /** Whether the message is a file. `searchText` then ends with its name. */
  isFile: boolean;
  ts: number;
  sender?: Did;
  /** The author's signing key in hex. Only in private groups, like `pseudonym`. */
  senderSignPub?: string;
  pseudonym?: string;
  fromMe: boolean;
}

export interface SentFile {
  msgId: MessageRowId;
  /** The text of the message with the file. It describes the file as in `codecs/media-frame`. */
  payload: string;
  name: string;
  size: number;
  mime: string;
  ts: number;
}

type Clock = Pick<MessageOrder, 'l' | 'c'>;

/**
 * Gives each attempt to send a text the same id and position, so that the text can't arrive twice.
 */
export interface TextAttempt {
  /** The sequence number that an earlier attempt to send the text has reserved. */
  reuseSeq?: number;
  /** The text's position in the chat, if an earlier attempt to send it has saved one. */
  order?: MessageOrder;
  /**
   * Chooses the text's clock, just before the text is encrypted. `next` returns the conversation's
   * next unused clock. Texts that were written earlier and still wait get their clocks first.
   */
  takeClock?(next: () => Promise<Clock>): Promise<Clock>;
  /** Saves the text's position in the chat. The text is sent only after that. */
  keepOrder?(order: MessageOrder): Promise<void>;
}

/** The result of a send that the relay has accepted. */
export interface SendConfirmation {
  seq: number;
  deviceHex: string;
  /**
   * In private groups, this would replace the id that consists of `deviceHex` and `seq`. Nothing
   * sets it.
   */
  canonicalId?: MessageRowId;
  /** The message's position in the chat. It is sent along, and so the same on every device. */
  order?: MessageOrder;
}

/** The conversation that an edit or a reaction is sent to. */
export type SendTarget = { peerDid: Did } | { groupId: string } | { privacyGroupId: string };
