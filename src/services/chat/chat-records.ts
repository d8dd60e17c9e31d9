import type { Did } from '@/lib/did';
import type { LinkPreview } from './link-preview';

/** Where a message stands among the others: compared member by member, in this order. */
export interface MessageOrder {
  /**
   * Milliseconds of the sender's clock. For records made here, the time they were made, and for texts
   * that wait to be sent, one behind all others.
   */
  l: number;
  /** The counter of that clock. */
  c: number;
  /** The sending device in hex; "~~", behind all devices, for records made here. */
  dev: string;
  seq: number;
}

/** Of own messages. Receipts only lead forward, from "sent" to "delivered" to "read". */
export type MessageStatus =
  'translating' | 'translateFailed' | 'sending' | 'sent' | 'delivered' | 'read' | 'failed';

/**
 * One of these texts:
 * - prefix, time, "-" and number (`nextLocalId`): made on this device and not confirmed
 * - sending device, ":" and its sequence number: received or confirmed. In private groups the
 *   sender's signing key takes the place of the device
 * - "call:" and the meeting's id: a call
 */
export type MessageRowId = string;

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
  /** Time talked. */
  durationMs: number;
  /** Dealt with on this device, so it never counts as unread. */
  handled?: boolean;
  /** How the call ended, as its last witness told it. `value` is a `CallTerminal` in JSON. */
  terminal?: { origin: 'local' | 'peer' | 'sidecar'; value: unknown };
}

export interface MeetingRecord {
  kind: 'started' | 'ended';
  hostDid: Did;
  /** 0 when it started, like `participants`. */
  durationSec: number;
  participants: number;
  mediaType?: MediaType;
}

export interface ChatMessage {
  id: MessageRowId;
  /** The id that it had until it was sent: see `lastingIdOf`. In memory only. */
  begunAs?: MessageRowId;
  /** Written by this identity, on any of its devices. */
  fromMe: boolean;
  /** Plain or framed; empty while the message can't be decrypted. */
  text: string;
  ts: number;
  order?: MessageOrder;
  status?: MessageStatus;
  /** The number and device that an own message went out under; receipts refer to them. */
  sentSeq?: number;
  sentDev?: string;
  /** The author in a group. */
  senderDid?: Did;
  /** The author in a private group: signing key in hex, and pseudonym. */
  senderSignPub?: string;
  pseudonym?: string;
  /** A line that the app wrote, such as "joined". */
  system?: boolean;
  undecryptable?: boolean;
  /** Why sending failed. */
  error?: string;
  /** Emoji by who reacted: "me", a DID, or a signing key. */
  reactions?: Record<string, string[]>;
  call?: CallRecord;
  meeting?: MeetingRecord;
  editedAt?: number;
  /** The text before the first edit, then the text of each edit. */
  edits?: { text: string; ts: number }[];
  linkPreview?: LinkPreview;
  /** Of an own message that was translated before it went out. */
  originalText?: string;
  translatedFrom?: string;
  /** Local copies of the media: the first, and all of an album. */
  mediaUri?: string;
  mediaUris?: string[];
  /** What is uploaded, kept until then, so that it can be sent again after the app has ended. */
  pendingMediaUris?: string[];
  /** The sequence number that sending media took, or a text that a group refused, to be used again. */
  mediaSendSeq?: number;
  /** Of the upload, from 0 to 0.99. */
  progress?: number;
}

export interface Conversation {
  id: string;
  /** The id that it had until the chats were read, and is still asked for by. In memory only. */
  begunAs?: string;
  /** Direct when missing. */
  kind?: 'direct' | 'group' | 'privacy';
  /** The peer; empty for groups. */
  did: Did;
  groupId?: string;
  /** The peer's remark or the group's name. */
  name?: string;
  unread: number;
  /** Those of them that lie before the messages in memory. In memory only. */
  unreadBefore?: number;
  /** The newest of those in which a group's members mention somebody. */
  mentionsBefore?: ChatMessage[];
  /** Later messages can be unread. */
  lastReadTs?: number;
  /** Only read to take an old setting over; muting lies in the conversation's preferences. */
  muted: boolean;
  /** In ascending order. Older ones may still lie in the database: see `hasMore`. */
  messages: ChatMessage[];
  hasMore: boolean;
}

export interface MessageSearchHit {
  id: MessageRowId;
  convId: string;
  /** Empty for groups. */
  peerDid: Did;
  convName?: string;
  text: string;
  searchText: string;
  ts: number;
  sender?: string;
  /** The author in a private group: signing key in hex, and pseudonym. */
  senderSignPub?: string;
  pseudonym?: string;
  fromMe: boolean;
}

export interface SentFile {
  msgId: MessageRowId;
  /** The message's text, a media frame. */
  payload: string;
  name: string;
  size: number;
  mime: string;
  ts: number;
}

type Clock = Pick<MessageOrder, 'l' | 'c'>;

/** Lets every attempt to send a text give it the same id and place, so that it can't come twice. */
export interface TextAttempt {
  /** The number that an earlier one took. */
  reuseSeq?: number;
  /** The order that an earlier one kept. */
  order?: MessageOrder;
  /**
   * Gives the text its clock while it is sealed, from `next`: that of the conversation, which never
   * gives one twice. What was written earlier and still waits gets one first.
   */
  takeClock?(next: () => Promise<Clock>): Promise<Clock>;
  /** Saves the order before anybody can receive the text. Whoever seals it waits for the end. */
  keepOrder?(order: MessageOrder): Promise<void>;
}

/** What a sender answers once the relay took the message. */
export interface SendConfirmation {
  seq: number;
  deviceHex: string;
  /** A ready row id, which senders of private groups may give. */
  canonicalId?: MessageRowId;
  /** As the message has it on the wire, and so on every other device. */
  order?: MessageOrder;
}

/** The conversation that an edit or a reaction goes to. */
export type SendTarget = { peerDid: Did } | { groupId: string } | { privacyGroupId: string };
