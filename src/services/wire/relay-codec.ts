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
  type RecordOf,
  recordCodec,
  uint,
  writeOnly,
} from './record-codec';

/** Exported because the encrypted content of a message can name another message. */
export const messageIdRecord = recordCodec({
  senderDeviceId: bytes(1),
  senderSeq: uint(2),
  /** Only for messages to a group: the group's address, which is a hash of its id. */
  groupId: optional(bytes(3)),
});
export type MessageId = RecordOf<typeof messageIdRecord>;

/** A hybrid logical clock: milliseconds, and a counter for events in the same millisecond. */
export const hlcRecord = recordCodec({
  physicalTime: int64(1),
  logicalCounter: uint(2),
});
export type Hlc = RecordOf<typeof hlcRecord>;

/** Acknowledges all messages of a device up to and including `watermarkSeq`. */
const ackMark = recordCodec({
  senderDeviceId: bytes(1),
  watermarkSeq: uint(2),
});
export type AckMark = RecordOf<typeof ackMark>;

/** What the recipient needs to decrypt the first message of a session. */
const hello = recordCodec({
  /** The sending device's identity key. */
  ik: optional(bytes(1)),
  /** The sender's ephemeral key, in spite of the field's name. */
  spk: optional(bytes(2)),
  /** The recipient's one-time prekey that the sender used, if there was one. */
  opk: optional(bytes(3)),
});
export type HelloParams = RecordOf<typeof hello>;

const grant = recordCodec({
  signerPub: bytes(1),
  did: bytes(3),
  sigAcctIk: bytes(4),
});
export type WireGrant = RecordOf<typeof grant>;

/** The key that decrypts the message in a `Bundle`, encrypted for one device. */
const wrap = recordCodec({
  /** The id of the device that can decrypt the message's key in `wrap`. */
  tag: optional(bytes(1)),
  wrap: bytes(2),
  hello: nested(3, hello),
});
export type Wrap = RecordOf<typeof wrap>;

/** A 1:1 message, encrypted once for several devices. */
const bundle = recordCodec({
  senderId: bytes(1),
  body: bytes(2),
  wraps: list(3, wrap),
  /** The sending device's signature over `body`. */
  sigSigner: bytes(4),
  grant: nested(5, grant),
  bodyNonce: optional(bytes(6)),
});
export type Bundle = RecordOf<typeof bundle>;

const groupBundle = recordCodec({
  groupId: bytes(1),
  keyEpoch: uint(2),
  nonce: bytes(3),
  ciphertext: bytes(4),
  sigEnvelope: bytes(5),
  grant: nested(6, grant),
});
export type GroupBundle = RecordOf<typeof groupBundle>;

const privacyGroupMessage = recordCodec({
  groupId: bytes(1),
  groupAddr: bytes(2),
  /** The sender's signing key in this group. It doesn't reveal their DID. */
  signPub: bytes(3),
  keyEpoch: uint(4),
  nonce: bytes(5),
  ciphertext: bytes(6),
  anonSig: bytes(7),
  /** One of `MSG_TYPE`. */
  msgType: optional(uint(8)),
  hlc: nested(9, hlcRecord),
});
export type PrivacyGroupMessage = RecordOf<typeof privacyGroupMessage>;

const keyUpdateEntry = recordCodec({
  boxPub: bytes(1),
  /** The new group key, encrypted for the member whose public key is `boxPub`. */
  wrap: bytes(2),
});
export type KeyUpdateEntry = RecordOf<typeof keyUpdateEntry>;

const keyUpdate = recordCodec({
  groupId: bytes(1),
  keyEpoch: uint(2),
  entries: list(3, keyUpdateEntry),
  sigOwner: bytes(4),
});
export type KeyUpdate = RecordOf<typeof keyUpdate>;

const message = recordCodec({
  messageContent: bytes(1),
  /** The sender's DID in 16 bytes. Empty in private groups. */
  sender: bytes(2),
  /** The receiver's DID in 16 bytes, or a group's address. */
  receiver: bytes(3),
  /** When the message was sent, as server time in milliseconds. */
  timestamp: int64(4),
  messageId: nested(5, messageIdRecord),
  hlc: nested(6, hlcRecord),
  /** The message that a reaction or an edit belongs to. */
  anchorMsgId: nested(7, messageIdRecord),
  messageHash: optional(bytes(8)),
  signature: optional(bytes(9)),
  /** When the store received the message. */
  serverTimestamp: optional(int64(10)),
  messageStored: optional(bool(11)),
  serverSignature: optional(bytes(12)),
  /** One of `MSG_TYPE`, or a type of call signals. */
  messageType: optional(uint(13)),
  helloParams: nested(14, hello),
  ackMarks: optional(list(15, ackMark)),
  ackDevice: optional(bytes(16)),
  anchorHlc: nested(17, hlcRecord),
  mentionAll: optional(bool(18)),
  /**
   * The group whose meeting the receiver is invited to. Only servers read this field, not the app.
   */
  meetingGroupId: writeOnly(bytes(19)),
});
export type Message = RecordOf<typeof message>;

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
