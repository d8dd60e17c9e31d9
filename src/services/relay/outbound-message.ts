import { concatBytes } from '@noble/hashes/utils.js';
import { primitives } from '@/platform/primitives';
import type { SealedEnvelope } from '@/services/crypto';
import { u64BE } from '@/services/store/bytes';
import { MSG_TYPE } from '@/services/wire/message-types';
import {
  type AckMark,
  encodeBundle,
  encodeMessage,
  type Hlc,
  type Message,
  type MessageId,
} from '@/services/wire/relay-codec';
import type { HlcStamp } from './addresses';
import { helloFromInit } from './hello-params';
import { sdkBundleToWire, type WrapTarget } from './wire-bundle';

/** The fields of a message that aren't encrypted, so that the relay and the store can read them. */
export interface MessageRemarks {
  /** What kind of message this is: one of `MSG_TYPE`, or a call signal. Undefined for texts. */
  messageType?: number | undefined;
  /** The message that a reaction or an edit belongs to. */
  anchorMsgId?: MessageId | undefined;
  /** The clock of the edited message. */
  anchorHlc?: HlcStamp | undefined;
  /**
   * Tells which messages a receipt acknowledges. This isn't encrypted, so that the store can read
   * it, and the receiver even if they can't decrypt the content.
   */
  ack?: { marks: AckMark[]; device: Uint8Array } | undefined;
  /** The group whose meeting the receiver is invited to. */
  meetingGroupId?: Uint8Array | undefined;
}

export interface OutboundRecord extends MessageRemarks {
  /** The sender's DID as 16 bytes. `receiver` has the same form. */
  sender: Uint8Array;
  receiver: Uint8Array;
  deviceId: Uint8Array;
  seq: number;
  hlc: HlcStamp;
  /** When the message was sent, as server time in milliseconds. */
  timestamp: number;
  bundle: SealedEnvelope;
  /** The devices that the message is for, in the order of the keys that were encrypted for them. */
  targets: readonly WrapTarget[];
}

export function buildOutboundMessage(record: OutboundRecord): Message {
  const { sender, receiver, deviceId, seq, hlc, timestamp, bundle, targets } = record;
  const { anchorMsgId, anchorHlc, ack, meetingGroupId } = record;
  const messageContent = encodeBundle(sdkBundleToWire(bundle, targets));
  const init = targets.find((target) => target.init)?.init;
  return {
    messageContent,
    sender,
    receiver,
    timestamp,
    messageId: { senderDeviceId: deviceId, senderSeq: seq },
    hlc: toWire(hlc),
    messageHash: messageHash(messageContent, deviceId, seq),
    messageType: record.messageType ?? (init ? MSG_TYPE.HELLO : MSG_TYPE.MESSAGE),
    ...(init && { helloParams: helloFromInit(init) }),
    ...(anchorMsgId && { anchorMsgId }),
    ...(anchorHlc && { anchorHlc: toWire(anchorHlc) }),
    ...(ack?.marks.length && { ackMarks: ack.marks }),
    ...(ack?.device.length && { ackDevice: ack.device }),
    ...(meetingGroupId?.length && { meetingGroupId }),
  };
}

export const encodeOutbound = (record: OutboundRecord): Uint8Array =>
  encodeMessage(buildOutboundMessage(record));

/** The hash that identifies a message. Messages to groups use it too. */
export const messageHash = (content: Uint8Array, deviceId: Uint8Array, seq: number): Uint8Array =>
  primitives.sha256(concatBytes(content, deviceId, u64BE(seq)));

const toWire = ({ l, c }: HlcStamp): Hlc => ({ physicalTime: l, logicalCounter: c });
