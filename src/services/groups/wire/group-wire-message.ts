import { hexToBytes } from '@noble/hashes/utils.js';
import { sentTime } from '@/services/chat/display-time';
import { groupAddr, type HlcStamp } from '@/services/relay/addresses';
import { messageHash } from '@/services/relay/outbound-message';
import type { RelayTransport } from '@/services/relay/relay-transport';
import { groupTopic } from '@/services/relay/topics';
import { messageOf, type StoredMessage } from '@/services/store/stored-messages';
import { messageKind } from '@/services/wire/message-kinds';
import { MSG_TYPE } from '@/services/wire/message-types';
import { encodeMessage, type Message, type MessageId } from '@/services/wire/relay-codec';

export type GroupPublisher = Pick<RelayTransport, 'publish'>;

/** The number and the time by which a message is ordered among all others. */
export interface SendStamp {
  seq: number;
  hlc: HlcStamp;
  /** When this device sends the message, in milliseconds of server time. */
  timestamp: number;
}

/** The result of reading a group message. "held": the message waits for its key. */
export type Received<Item> =
  | { status: 'ok'; item: Item }
  | { status: 'held'; groupId: string; keyEpoch: number }
  | { status: 'dropped' };

export const DROPPED = { status: 'dropped' } as const;

/** A message without its content. */
export type OutgoingHead = Omit<Message, 'messageContent'> & { messageId: MessageId };

export type HeadRemarks = Pick<
  Message,
  'messageType' | 'anchorMsgId' | 'anchorHlc' | 'mentionAll' | 'ackMarks' | 'ackDevice'
>;

/** Builds a message for a group, still without its content. `sender` is empty in private groups. */
export function outgoingHead(
  groupId: string,
  { sender, deviceId }: { sender: Uint8Array; deviceId: Uint8Array },
  { seq, hlc, timestamp }: SendStamp,
  remarks: HeadRemarks = {},
): OutgoingHead {
  const address = groupAddr(hexToBytes(groupId));
  return {
    sender,
    receiver: address,
    timestamp,
    messageId: { senderDeviceId: deviceId, senderSeq: seq, groupId: address },
    hlc: toWireHlc(hlc),
    ...remarks,
  };
}

export const toWireHlc = ({ l, c }: HlcStamp) => ({ physicalTime: l, logicalCounter: c });

/** Resolves when a relay has accepted the message. */
export function publishToGroup(
  transport: GroupPublisher,
  head: OutgoingHead,
  messageContent: Uint8Array,
): Promise<void> {
  const { senderDeviceId, senderSeq } = head.messageId;
  const hash = messageHash(messageContent, senderDeviceId, senderSeq);
  const payload = encodeMessage({ ...head, messageContent, messageHash: hash });
  return transport.publish(groupTopic(head.receiver), payload, { ephemeral: true });
}

/**
 * The fields that all received group messages share. `dev` stands for the sender when messages are
 * sorted: it is their device, or in a private group the start of their signing key.
 */
export function itemOf(
  message: Message,
  { groupId, raw, text, dev }: { groupId: string; raw: Uint8Array; text: string; dev: string },
) {
  const { hlc, timestamp, messageId, messageType = MSG_TYPE.UNSPECIFIED } = message;
  const order = {
    l: hlc?.physicalTime || timestamp,
    c: hlc?.logicalCounter ?? 0,
    dev,
    seq: messageId?.senderSeq ?? 0,
  };
  return { rawGroupId: groupId, text, raw, messageType, ts: sentTime(message), order };
}

/**
 * Whether a message to a group is only a receipt. `GROUP_READ` doesn't count, because such receipts
 * are sent to single people.
 */
export const isGroupReceiptType = (messageType: number | undefined): boolean =>
  messageKind(messageType).handler === 'receipts';

/** Reads a group's message from a store. Fails if it is damaged. */
export const wireToGroupMessage = (stored: StoredMessage): Message => messageOf(stored);
