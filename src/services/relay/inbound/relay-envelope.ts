import { bytesToHex } from '@noble/hashes/utils.js';
import { canonicalDid, type Did, type DidHex } from '@/lib/did';
import { receivedDid } from '@/lib/received-values';
import type { HlcStamp } from '@/services/relay/addresses';
import { receivedAuthor } from '@/services/wire/message-author';
import { MSG_TYPE } from '@/services/wire/message-types';
import {
  type AckMark,
  type Bundle,
  decodeBundle,
  encodeBundle,
  type HelloParams,
  type Message,
} from '@/services/wire/relay-codec';
import type { PendingReason } from './protocol-policy';

/**
 * A received 1:1 relay message. Its signature covers only the encrypted content, so the other
 * received fields may be forged.
 */
export interface RelayEnvelope {
  /** The sender's DID as 16 bytes. `receiver` has the same form. */
  sender: Uint8Array;
  receiver: Uint8Array;
  /** The sending device. Empty if the message doesn't name it. */
  deviceId: Uint8Array;
  seq: number;
  hlc: HlcStamp;
  timestamp: number;
  serverTimestamp: number;
  messageType: number;
  helloParams?: HelloParams;
  bundle: Bundle;
  /**
   * If this is a receipt: the messages that it acknowledges. Like `messageHash`, only set for
   * messages from a store.
   */
  ackMarks?: AckMark[];
  messageHash?: Uint8Array;
  /**
   * Whether the message may have been decrypted before. That works only once, so a failure needn't
   * mean that anything is wrong.
   */
  mayBeRepeat?: true;
  /** The decrypted content. Null if decrypting has failed, and `failReason` then says why. */
  plaintext?: Uint8Array | null;
  failReason?: PendingReason;
}

/**
 * The address of a peer's device: the hex digits of the DID, "|" and the device id, in lower-case
 * hex.
 */
export type PeerDeviceAddress = string;

export const peerDeviceAddress = (peerHex: string, deviceHex: string): PeerDeviceAddress =>
  `${peerHex}|${deviceHex}`.toLowerCase();

export const senderAddress = ({
  sender,
  deviceId,
}: Pick<RelayEnvelope, 'sender' | 'deviceId'>): PeerDeviceAddress =>
  peerDeviceAddress(bytesToHex(sender), bytesToHex(deviceId));

/**
 * The message's id in the journal. It begins with the sender, because anybody can give their own
 * device the id of somebody else's, and use that one's next numbers.
 */
export const journalIdOf = ({
  sender,
  deviceId,
  seq,
}: Pick<RelayEnvelope, 'sender' | 'deviceId' | 'seq'>): string =>
  `${bytesToHex(sender)}/${bytesToHex(deviceId)}:${seq}`;

/**
 * The other party of the conversation that the message belongs to. The sender if the message names
 * no receiver.
 */
export function counterpartOf({ sender, receiver }: RelayEnvelope, ownHex: DidHex): Did {
  const senderHex = bytesToHex(sender);
  const other = senderHex === ownHex ? receivedDid(bytesToHex(receiver)) : undefined;
  return other ?? canonicalDid(senderHex);
}

/**
 * Turns a received message into an envelope, without decrypting it. Fails if its content is
 * damaged.
 */
export function envelopeFromMessage(message: Message): RelayEnvelope {
  const { sender, receiver, timestamp, serverTimestamp = 0, messageId, hlc, helloParams } = message;
  return {
    ...receivedAuthor(sender, messageId?.senderDeviceId),
    receiver,
    seq: messageId?.senderSeq ?? 0,
    hlc: { l: hlc?.physicalTime ?? 0, c: hlc?.logicalCounter ?? 0 },
    timestamp,
    serverTimestamp,
    messageType: message.messageType ?? MSG_TYPE.UNSPECIFIED,
    ...(helloParams && { helloParams }),
    bundle: decodeBundle(message.messageContent),
  };
}

/** Turns the envelope back into a message with all that is needed to decrypt it later. */
export function messageFromEnvelope(envelope: RelayEnvelope): Message {
  const { sender, receiver, timestamp, serverTimestamp, deviceId, seq, hlc, helloParams } =
    envelope;
  return {
    messageContent: encodeBundle(envelope.bundle),
    sender,
    receiver,
    timestamp,
    ...(serverTimestamp && { serverTimestamp }),
    messageId: { senderDeviceId: deviceId, senderSeq: seq },
    hlc: { physicalTime: hlc.l, logicalCounter: hlc.c },
    messageType: envelope.messageType,
    ...(helloParams && { helloParams }),
  };
}
