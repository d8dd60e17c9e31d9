import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import { equals } from 'uint8arrays/equals';
import { canonicalDid, type Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { receivedMessageName } from '@/lib/received-values';
import type { ReceiptMark } from '@/services/chat/codecs/payloads';
import { did16 } from '@/services/e2ee/device-signer';
import {
  openGroupIncoming,
  sealGroupOutgoing,
} from '@/services/groups/normal/group-message-sealing';
import type { GroupMessageItem, GroupSigner } from '@/services/groups/requests/group-types';
import { groupAddr, type HlcStamp } from '@/services/relay/addresses';
import { CALL_GROUP_MSG_TYPE, MSG_TYPE } from '@/services/wire/message-types';
import {
  decodeGroupBundle,
  encodeGroupBundle,
  type GroupBundle,
  type Message,
  type MessageId,
} from '@/services/wire/relay-codec';
import { buildGroupReceiptBundle, type GroupSender, verifyGroupBundleSig } from './group-bundle';
import { isGroupHeadAltered } from './group-head';
import {
  DROPPED,
  type GroupPublisher,
  type HeadRemarks,
  itemOf,
  type OutgoingHead,
  outgoingHead,
  publishToGroup,
  type Received,
  type SendStamp,
  toWireHlc,
} from './group-wire-message';

// Messages of groups whose members know each other by DID. The sending device signs each of them.
// Private groups have `privacy-group-transport`.

/** The connection, the sending device, the group and the message's number. */
export interface NormalGroupSending extends SendStamp {
  transport: GroupPublisher;
  signer: GroupSigner;
  groupId: string;
}

/** Returns the public account key of a sender, or nothing if the identity has none. */
type AccountKeyOf = (did: Did) => Promise<string | null | undefined>;

export type NormalGroupItem = Extract<GroupMessageItem, { senderDid: Did }>;

/**
 * Encrypts a message and sends it to the group. Returns the epoch of the key that it was encrypted
 * with.
 */
async function publish(
  sending: NormalGroupSending,
  body: string | Uint8Array,
  remarks: HeadRemarks,
): Promise<number> {
  const { transport, signer, groupId } = sending;
  const head = headOf(sending, remarks);
  const { keyEpoch, content } = await sealGroupOutgoing(signer, groupId, head, body);
  await publishToGroup(transport, head, content);
  return keyEpoch;
}

export const publishGroupMessage = (
  sending: NormalGroupSending,
  text: string,
  mentionAll = false,
): Promise<number> =>
  publish(sending, text, {
    messageType: MSG_TYPE.GROUP_MESSAGE,
    ...(mentionAll && { mentionAll }),
  });

export const publishGroupReaction = (
  sending: NormalGroupSending,
  body: Uint8Array,
  anchorMsgId: MessageId,
): Promise<number> => publish(sending, body, { messageType: MSG_TYPE.REACTION, anchorMsgId });

export const publishGroupEdit = (
  sending: NormalGroupSending,
  body: Uint8Array,
  anchorMsgId: MessageId,
  anchorHlc?: HlcStamp,
): Promise<number> =>
  publish(sending, body, {
    messageType: MSG_TYPE.EDIT,
    anchorMsgId,
    ...(anchorHlc && { anchorHlc: toWireHlc(anchorHlc) }),
  });

export const publishGroupRekey = (sending: NormalGroupSending, body: Uint8Array): Promise<number> =>
  publish(sending, body, { messageType: CALL_GROUP_MSG_TYPE.GROUP_REKEY });

export function publishGroupInvite(
  sending: NormalGroupSending,
  body: Uint8Array,
  media: 'audio' | 'video',
): Promise<number> {
  const { GROUP_INVITE_AUDIO, GROUP_INVITE_VIDEO } = CALL_GROUP_MSG_TYPE;
  const messageType = media === 'video' ? GROUP_INVITE_VIDEO : GROUP_INVITE_AUDIO;
  return publish(sending, body, { messageType });
}

/**
 * Reads a message from a relay or a store. Fails if the sender's key can't be fetched, and the
 * message then has to be read again.
 */
export async function parseGroupMessage(
  message: Message,
  self: Did,
  accountKeyOf: AccountKeyOf,
): Promise<Received<NormalGroupItem>> {
  const bundle = readBundle(message);
  if (!bundle) return DROPPED;
  const sender = senderOf(message);
  const accountKey = await accountKeyOf(sender.did);
  if (!accountKey) return DROPPED;

  const groupId = bytesToHex(bundle.groupId);
  const { messageContent } = message;
  const opening = openGroupIncoming(self, groupId, messageContent, sender, accountKey);
  const opened = await opening.catch(logDrop);
  if (!opened) return DROPPED;
  if (opened.status === 'held') return { ...opened, groupId };

  const { did: senderDid, deviceIdHex: dev, seq } = sender;
  const id = receivedMessageName(`${dev}:${seq}`);
  if (!id) return DROPPED;
  const item = {
    ...itemOf(message, { groupId, dev, ...opened }),
    id,
    senderDid,
    fromMe: senderDid === self,
  };
  return { status: 'ok', item };
}

export async function publishGroupReadReceipt(
  sending: NormalGroupSending,
  keyEpoch: number,
  marks: readonly ReceiptMark[],
): Promise<void> {
  if (marks.length === 0) return;
  const { transport, signer, groupId } = sending;
  const head = headOf(sending, {
    messageType: MSG_TYPE.READ,
    ackMarks: marks.map(({ deviceHex, seq }) => ({
      senderDeviceId: hexToBytes(deviceHex),
      watermarkSeq: seq,
    })),
    ackDevice: hexToBytes(signer.deviceIdHex),
  });
  const bundle = buildGroupReceiptBundle(signer, groupId, keyEpoch, head);
  await publishToGroup(transport, head, encodeGroupBundle(bundle));
}

/**
 * Reads a receipt and checks its signature. Null if the sender didn't sign it. Fails if the
 * sender's key can't be fetched.
 */
export async function parseGroupReceipt(message: Message, accountKeyOf: AccountKeyOf) {
  const bundle = readBundle(message);
  if (!bundle) return null;
  const sender = senderOf(message);
  const accountKey = await accountKeyOf(sender.did);
  if (!accountKey) return null;
  if (!verifyGroupBundleSig(bundle, sender, accountKey)) {
    logDrop(new Error(UNSIGNED));
    return null;
  }
  const marks = (message.ackMarks ?? []).map(({ senderDeviceId, watermarkSeq }) => ({
    deviceHex: bytesToHex(senderDeviceId),
    seq: watermarkSeq,
  }));
  const { did: senderDid, deviceIdHex: deviceHex, seq } = sender;
  return { groupId: bytesToHex(bundle.groupId), senderDid, deviceHex, seq, marks };
}

const DID_LENGTH = 16;
const DEVICE_ID_LENGTH = 16;
const NOBODY = new Uint8Array();
const UNSIGNED = '群消息鉴权无效';

const logDrop = logFailure('[group-transport] 群消息验签/寻址失败,丢弃:');

const headOf = (
  { signer, groupId, ...stamp }: NormalGroupSending,
  remarks: HeadRemarks,
): OutgoingHead => {
  const from = { sender: did16(signer.did), deviceId: hexToBytes(signer.deviceIdHex) };
  return outgoingHead(groupId, from, stamp, remarks);
};

/** Only for messages that `readBundle` accepts. */
const senderOf = ({ sender, messageId }: Message): GroupSender => ({
  did: canonicalDid(bytesToHex(sender)),
  deviceIdHex: bytesToHex(messageId?.senderDeviceId ?? new Uint8Array()),
  seq: messageId?.senderSeq ?? 0,
});

/**
 * Reads a group message's content, which stays encrypted. Null if the unencrypted fields are
 * incomplete or contradict each other, for example about the sender.
 */
function readBundle(message: Message): GroupBundle | null {
  const { messageContent, sender, receiver, messageId } = message;
  if (!messageContent.length || !messageId?.groupId?.length) return null;
  try {
    const bundle = decodeGroupBundle(messageContent);
    const address = groupAddr(bundle.groupId);
    if (!equals(receiver, address) || !equals(messageId.groupId, address)) {
      throw new Error('[group-relay] 群地址与 bundle.group_id 不一致');
    }
    const isOfSender = sender.length === DID_LENGTH && equals(bundle.grant?.did ?? NOBODY, sender);
    // Every reader's receipt repeats the id of the sender's device, so a message with a longer id
    // is dropped.
    const isOfDevice = messageId.senderDeviceId.length === DEVICE_ID_LENGTH;
    if (!isOfSender || !isOfDevice || isGroupHeadAltered(message, bundle.nonce)) {
      throw new Error(UNSIGNED);
    }
    return bundle;
  } catch (error) {
    logDrop(error);
    return null;
  }
}
