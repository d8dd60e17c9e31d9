/**
 * The records of messages to people and groups. Every message is sent as a `Message`, whose content
 * is a `Bundle`, `GroupBundle`, `PrivacyGroupMessage` or `KeyUpdate`. Peers and stores read them,
 * so a field number must never change its meaning.
 */
import {
  bool,
  bytes,
  int64,
  list,
  nested,
  optional,
  recordCodec,
  uint,
  writeOnly,
} from './record-codec';

export interface MessageId {
  senderDeviceId: Uint8Array;
  senderSeq: number;
  /** Only for messages to a group: the group's address, which is a hash of its id. */
  groupId?: Uint8Array;
}

/** A hybrid logical clock: milliseconds, and a counter for events in the same millisecond. */
export interface Hlc {
  physicalTime: number;
  logicalCounter: number;
}

/** Acknowledges all messages of a device up to and including `watermarkSeq`. */
export interface AckMark {
  senderDeviceId: Uint8Array;
  watermarkSeq: number;
}

/** What the recipient needs to decrypt the first message of a session. */
export interface HelloParams {
  /** The sending device's identity key. */
  ik?: Uint8Array;
  /** The sender's ephemeral key, in spite of the field's name. */
  spk?: Uint8Array;
  /** The recipient's one-time prekey that the sender used, if there was one. */
  opk?: Uint8Array;
}

export interface WireGrant {
  signerPub: Uint8Array;
  did: Uint8Array;
  sigAcctIk: Uint8Array;
}

/** The key that decrypts the message in a `Bundle`, encrypted for one device. */
export interface Wrap {
  /** The id of the device that can decrypt the message's key in `wrap`. */
  tag?: Uint8Array;
  wrap: Uint8Array;
  hello?: HelloParams;
}

/** A 1:1 message, encrypted once for several devices. */
export interface Bundle {
  senderId: Uint8Array;
  body: Uint8Array;
  wraps: Wrap[];
  /** The sending device's signature over `body`. */
  sigSigner: Uint8Array;
  grant?: WireGrant;
  bodyNonce?: Uint8Array;
}

export interface GroupBundle {
  groupId: Uint8Array;
  keyEpoch: number;
  nonce: Uint8Array;
  ciphertext: Uint8Array;
  sigEnvelope: Uint8Array;
  grant?: WireGrant;
}

export interface PrivacyGroupMessage {
  groupId: Uint8Array;
  groupAddr: Uint8Array;
  /** The sender's signing key in this group. It doesn't reveal their DID. */
  signPub: Uint8Array;
  keyEpoch: number;
  nonce: Uint8Array;
  ciphertext: Uint8Array;
  anonSig: Uint8Array;
  /** One of `MSG_TYPE`. */
  msgType?: number;
  hlc?: Hlc;
}

export interface KeyUpdateEntry {
  boxPub: Uint8Array;
  /** The new group key, encrypted for the member whose public key is `boxPub`. */
  wrap: Uint8Array;
}

export interface KeyUpdate {
  groupId: Uint8Array;
  keyEpoch: number;
  entries: KeyUpdateEntry[];
  sigOwner: Uint8Array;
}

export interface Message {
  messageContent: Uint8Array;
  /** The sender's DID in 16 bytes. Empty in private groups. */
  sender: Uint8Array;
  /** The receiver's DID in 16 bytes, or a group's address. */
  receiver: Uint8Array;
  /** When the message was sent, as server time in milliseconds. */
  timestamp: number;
  messageId?: MessageId;
  hlc?: Hlc;
  /** The message that a reaction or an edit belongs to. */
  anchorMsgId?: MessageId;
  messageHash?: Uint8Array;
  signature?: Uint8Array;
  /** When the store received the message. */
  serverTimestamp?: number;
  messageStored?: boolean;
  serverSignature?: Uint8Array;
  /** One of `MSG_TYPE`, or a type of call signals. */
  messageType?: number;
  helloParams?: HelloParams;
  ackMarks?: AckMark[];
  ackDevice?: Uint8Array;
  anchorHlc?: Hlc;
  mentionAll?: boolean;
  /**
   * The group whose meeting the receiver is invited to. Only servers read this field, not the app.
   */
  meetingGroupId?: Uint8Array;
}

/** Exported because the encrypted content of a message can name another message. */
export const messageIdRecord = recordCodec<MessageId>({
  senderDeviceId: bytes(1),
  senderSeq: uint(2),
  groupId: optional(bytes(3)),
});

export const hlcRecord = recordCodec<Hlc>({
  physicalTime: int64(1),
  logicalCounter: uint(2),
});

const ackMark = recordCodec<AckMark>({
  senderDeviceId: bytes(1),
  watermarkSeq: uint(2),
});

const hello = recordCodec<HelloParams>({
  ik: optional(bytes(1)),
  spk: optional(bytes(2)),
  opk: optional(bytes(3)),
});

const grant = recordCodec<WireGrant>({
  signerPub: bytes(1),
  did: bytes(3),
  sigAcctIk: bytes(4),
});

const wrap = recordCodec<Wrap>({
  tag: optional(bytes(1)),
  wrap: bytes(2),
  hello: nested(3, hello),
});

const bundle = recordCodec<Bundle>({
  senderId: bytes(1),
  body: bytes(2),
  wraps: list(3, wrap),
  sigSigner: bytes(4),
  grant: nested(5, grant),
  bodyNonce: optional(bytes(6)),
});

const groupBundle = recordCodec<GroupBundle>({
  groupId: bytes(1),
  keyEpoch: uint(2),
  nonce: bytes(3),
  ciphertext: bytes(4),
  sigEnvelope: bytes(5),
  grant: nested(6, grant),
});

const privacyGroupMessage = recordCodec<PrivacyGroupMessage>({
  groupId: bytes(1),
  groupAddr: bytes(2),
  signPub: bytes(3),
  keyEpoch: uint(4),
  nonce: bytes(5),
  ciphertext: bytes(6),
  anonSig: bytes(7),
  msgType: optional(uint(8)),
  hlc: nested(9, hlcRecord),
});

const keyUpdateEntry = recordCodec<KeyUpdateEntry>({
  boxPub: bytes(1),
  wrap: bytes(2),
});

const keyUpdate = recordCodec<KeyUpdate>({
  groupId: bytes(1),
  keyEpoch: uint(2),
  entries: list(3, keyUpdateEntry),
  sigOwner: bytes(4),
});

const message = recordCodec<Message>({
  messageContent: bytes(1),
  sender: bytes(2),
  receiver: bytes(3),
  timestamp: int64(4),
  messageId: nested(5, messageIdRecord),
  hlc: nested(6, hlcRecord),
  anchorMsgId: nested(7, messageIdRecord),
  messageHash: optional(bytes(8)),
  signature: optional(bytes(9)),
  serverTimestamp: optional(int64(10)),
  messageStored: optional(bool(11)),
  serverSignature: optional(bytes(12)),
  messageType: optional(uint(13)),
  helloParams: nested(14, hello),
  ackMarks: optional(list(15, ackMark)),
  ackDevice: optional(bytes(16)),
  anchorHlc: nested(17, hlcRecord),
  mentionAll: optional(bool(18)),
  meetingGroupId: writeOnly(bytes(19)),
});

export const { encode: encMessageId, decode: decMessageId } = messageIdRecord;
export const { encode: encHlc } = hlcRecord;
export const { encode: encAckMark } = ackMark;
export const { encode: encHello } = hello;
export const { encode: encGrant } = grant;
export const { encode: encWrap } = wrap;
export const { encode: encKeyUpdateEntry } = keyUpdateEntry;

export const { encode: encodeBundle, decode: decodeBundle } = bundle;
export const { encode: encodeGroupBundle, decode: decodeGroupBundle } = groupBundle;
export const { encode: encodePrivacyGroupMessage, decode: decodePrivacyGroupMessage } =
  privacyGroupMessage;
export const { encode: encodeKeyUpdate, decode: decodeKeyUpdate } = keyUpdate;
export const { encode: encodeMessage, decode: decodeMessage } = message;
