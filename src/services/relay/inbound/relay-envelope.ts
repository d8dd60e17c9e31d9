import { bytesToHex } from '@noble/hashes/utils.js';
import { type Did, type DidHex, normalizeDid } from '@/lib/did';
import type { HlcStamp } from '@/services/relay/addresses';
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

/** A 1:1 relay message on its way in. All but what the bundle seals is the sender's mere word. */
export interface RelayEnvelope {
  /** Bodies of DIDs. */
  sender: Uint8Array;
  receiver: Uint8Array;
  /** The sending device; empty when the message doesn't name it. */
  deviceId: Uint8Array;
  seq: number;
  hlc: HlcStamp;
  timestamp: number;
  serverTimestamp: number;
  messageType: number;
  helloParams?: HelloParams;
  bundle: Bundle;
  /** These two are known of stored messages only. */
  ackMarks?: AckMark[];
  messageHash?: Uint8Array;
  /** It may have opened before, and would then not open again. */
  mayBeRepeat?: true;
  /** Null when the message didn't open, and `failReason` says why. */
  plaintext?: Uint8Array | null;
  failReason?: PendingReason;
}

/** Names a device of somebody: the body of the DID, "|" and the device id, in lower-case hex. */
export type PeerDeviceAddress = string;

export const peerDeviceAddress = (peerHex: string, deviceHex: string): PeerDeviceAddress =>
  `${peerHex}|${deviceHex}`.toLowerCase();

export const senderAddress = ({
  sender,
  deviceId,
}: Pick<RelayEnvelope, 'sender' | 'deviceId'>): PeerDeviceAddress =>
  peerDeviceAddress(bytesToHex(sender), bytesToHex(deviceId));

/** The id of the message's row, in the journal as in the chat. */
export const journalIdOf = ({ deviceId, seq }: Pick<RelayEnvelope, 'deviceId' | 'seq'>): string =>
  `${bytesToHex(deviceId)}:${seq}`;

/** With whom the conversation is that the message belongs to. Empty when it doesn't say. */
export function counterpartOf({ sender, receiver }: RelayEnvelope, ownHex: DidHex): Did {
  const senderHex = bytesToHex(sender);
  const body = senderHex === ownHex ? bytesToHex(receiver) : senderHex;
  return body && normalizeDid(body);
}

/** Fails when the content is damaged. */
export function envelopeFromMessage(message: Message): RelayEnvelope {
  const { sender, receiver, timestamp, serverTimestamp = 0, messageId, hlc, helloParams } = message;
  return {
    sender,
    receiver,
    deviceId: messageId?.senderDeviceId ?? new Uint8Array(),
    seq: messageId?.senderSeq ?? 0,
    hlc: { l: hlc?.physicalTime ?? 0, c: hlc?.logicalCounter ?? 0 },
    timestamp,
    serverTimestamp,
    messageType: message.messageType ?? MSG_TYPE.UNSPECIFIED,
    ...(helloParams && { helloParams }),
    bundle: decodeBundle(message.messageContent),
  };
}

/** Keeps what it takes to open the message later. */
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
