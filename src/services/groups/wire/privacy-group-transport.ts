import { bytesToHex, hexToBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { equals } from 'uint8arrays/equals';
import { logFailure } from '@/lib/errors';
import { receivedMessageName } from '@/lib/received-values';
import type { GroupIdentity, KeyPair } from '@/services/crypto';
import {
  anonSignCanonical,
  anonVerifyCanonical,
  openGroupKeyWith,
  openGroupText,
  pseudonymOf,
  sealGroupKeyTo,
  sealGroupText,
} from '@/services/crypto/social-crypto';
import { utf8Decode } from '@/services/crypto/utf8';
import type { GroupMessageItem } from '@/services/groups/requests/group-types';
import { privacyCanon } from '@/services/groups/requests/privacy-group-canon';
import { MSG_TYPE } from '@/services/wire/message-types';
import {
  decodeKeyUpdate,
  decodePrivacyGroupMessage,
  encodeKeyUpdate,
  encodePrivacyGroupMessage,
  type Message,
  type MessageId,
  type PrivacyGroupMessage,
} from '@/services/wire/relay-codec';
import { groupNonceOf, isGroupHeadAltered } from './group-head';
import {
  DROPPED,
  type GroupPublisher,
  type HeadRemarks,
  itemOf,
  outgoingHead,
  publishToGroup,
  type Received,
  type SendStamp,
} from './group-wire-message';
import {
  decodePrivacyReadPayload,
  encodePrivacyReadPayload,
  type PrivacyReadMark,
  type PrivacyReadReceipt,
} from './privacy-read-payload';

// Messages of private groups. Members sign them with keys that they use in this group only, so a
// message reveals neither a DID nor a device.

/** The connection, the sender's keys, the group and the message's number. */
export interface PrivacyGroupSending extends SendStamp {
  transport: GroupPublisher;
  identity: GroupIdentity;
  groupId: string;
}

/** A group key, and the epoch by which messages name it. */
interface Sealing {
  keyEpoch: number;
  key: Uint8Array;
}

export type PrivacyGroupItem = Extract<GroupMessageItem, { senderSignPubHex: string }>;

type Sealed = Pick<PrivacyGroupMessage, 'keyEpoch' | 'nonce' | 'ciphertext'>;

const DEVICE_ID_LENGTH = 16;

export const publishPrivacyGroupMessage = (
  sending: PrivacyGroupSending,
  sealing: Sealing,
  text: string,
): Promise<void> => publishSealed(sending, sealing, utf8ToBytes(text));

export const publishPrivacyGroupReaction = (
  sending: PrivacyGroupSending,
  sealing: Sealing,
  body: Uint8Array,
  anchorMsgId: MessageId,
): Promise<void> =>
  publishSealed(sending, sealing, body, { messageType: MSG_TYPE.REACTION, anchorMsgId });

export const publishPrivacyGroupEdit = (
  sending: PrivacyGroupSending,
  sealing: Sealing,
  body: Uint8Array,
  anchorMsgId: MessageId,
): Promise<void> =>
  publishSealed(sending, sealing, body, { messageType: MSG_TYPE.EDIT, anchorMsgId });

/** Asks the members for the group's keys. */
export const publishPrivacyKeyReq = (sending: PrivacyGroupSending): Promise<void> =>
  publish(sending, {}, (nonce) => ({ keyEpoch: 0, nonce, ciphertext: new Uint8Array() }));

/**
 * Tells the members which of their messages were read. `deviceTag` tells the push service which
 * device has read them, but not whose it is.
 */
export const publishPrivacyReadReceipt = (
  sending: PrivacyGroupSending,
  marks: readonly PrivacyReadMark[],
  exact?: { key: Uint8Array; epoch: number; references: readonly string[] },
  deviceTag?: Uint8Array,
): Promise<void> =>
  publish(
    sending,
    { messageType: MSG_TYPE.READ, ...(deviceTag?.length && { ackDevice: deviceTag }) },
    (nonce) => encodePrivacyReadPayload(sending.groupId, marks, exact, nonce),
  );

/** Sends a group key to members. `boxPubs` are their public keys of 32 bytes. */
export async function publishKeyUpdate(
  sending: PrivacyGroupSending,
  { keyEpoch, key }: Sealing,
  boxPubs: readonly Uint8Array[],
): Promise<void> {
  const { transport, identity, groupId } = sending;
  const entries = boxPubs.map((boxPub) => ({ boxPub, wrap: sealGroupKeyTo(boxPub, key) }));
  const signed = privacyCanon.keyUpdate(groupId, keyEpoch, entries);
  const sigOwner = anonSignCanonical(identity.sign.secretKey, signed);
  const update = { groupId: hexToBytes(groupId), keyEpoch, entries, sigOwner };
  const head = headOf(sending, { messageType: MSG_TYPE.PRIVACY_KEY_UPDATE });
  await publishToGroup(transport, head, encodeKeyUpdate(update));
}

/**
 * Reads a message of a private group. If `keyOf` has no key for it, `adopt` may derive one, and
 * tests with `proof` if that key decrypts the message.
 */
export async function parsePrivacyGroupMessage(
  message: Message,
  ownSignPubHex: string,
  keyOf: (
    groupId: string,
    keyEpoch: number,
    opens: (key: Uint8Array) => boolean,
  ) => Promise<Uint8Array | null>,
  adopt?: (
    groupId: string,
    keyEpoch: number,
    proof: (key: Uint8Array) => boolean,
  ) => Promise<Uint8Array | null>,
): Promise<Received<PrivacyGroupItem>> {
  const content = decodeContent(message);
  if (!content) return DROPPED;
  if (!isGenuine(message, content)) {
    console.warn('[group-transport] 隐私群 anon_sig 验签失败,丢弃');
    return DROPPED;
  }

  const { keyEpoch, nonce, ciphertext, signPub } = content;
  const groupId = bytesToHex(content.groupId);
  const open = (key: Uint8Array) => openGroupText(key, nonce, ciphertext, groupId, keyEpoch);
  const opens = (key: Uint8Array): boolean => {
    try {
      return open(key).length >= 0;
    } catch {
      return false;
    }
  };
  const key = (await keyOf(groupId, keyEpoch, opens)) ?? (await adopt?.(groupId, keyEpoch, opens));
  if (!key) return { status: 'held', groupId, keyEpoch };

  try {
    const raw = open(key);
    const senderSignPubHex = bytesToHex(signPub);
    const dev = senderSignPubHex.slice(0, 2 * DEVICE_ID_LENGTH);
    const id = receivedMessageName(`${senderSignPubHex}:${message.messageId?.senderSeq ?? 0}`);
    if (!id) return DROPPED;
    const item = {
      ...itemOf(message, { groupId, raw, text: utf8Decode(raw), dev }),
      id,
      senderSignPubHex,
      pseudonym: pseudonymOf(groupId, signPub),
      fromMe: senderSignPubHex === ownSignPubHex,
    };
    return { status: 'ok', item };
  } catch (error) {
    logFailure('[group-transport] 隐私群解密失败,丢弃:')(error);
    return DROPPED;
  }
}

/**
 * Null for other messages. Call it before `parsePrivacyKeyReq`, which would take an empty receipt
 * for a key request.
 */
export function parsePrivacyReadReceipt(message: Message): PrivacyReadReceipt | null {
  const content = decodeContent(message);
  if (content?.msgType !== MSG_TYPE.READ || !isGenuine(message, content)) return null;
  return decodePrivacyReadPayload(bytesToHex(content.groupId), content);
}

/** Null if the message is no key request. */
export function parsePrivacyKeyReq(message: Message): { gid: string; signPubHex: string } | null {
  const content = decodeContent(message);
  if (!content || content.ciphertext.length > 0 || !isGenuine(message, content)) return null;
  return { gid: bytesToHex(content.groupId), signPubHex: bytesToHex(content.signPub) };
}

export type ClaimedKey =
  | { status: 'ok'; groupId: string; keyEpoch: number; key: Uint8Array }
  | { status: 'not-recipient'; groupId: string; keyEpoch: number }
  | { status: 'invalid' };

/**
 * Decrypts the group key that was encrypted for this member. `signerPub` is the sender's signing
 * key. The message contains only the beginning of it, as the sender's device id.
 */
export function claimKeyUpdate(
  { messageContent }: Message,
  box: KeyPair,
  signerPub: Uint8Array,
): ClaimedKey {
  const update = attempt(() => decodeKeyUpdate(messageContent));
  if (!update?.groupId.length) return { status: 'invalid' };
  const { keyEpoch, entries, sigOwner } = update;
  const groupId = bytesToHex(update.groupId);
  const signed = privacyCanon.keyUpdate(groupId, keyEpoch, entries);
  if (!signerPub.length || !anonVerifyCanonical(signerPub, signed, sigOwner)) {
    const group = groupId.slice(0, 8);
    console.warn(`[group-transport] KeyUpdate sig_owner 验签失败,拒收 group=${group}`);
    return { status: 'invalid' };
  }

  const entry = entries.find(({ boxPub }) => equals(boxPub, box.publicKey));
  if (!entry) return { status: 'not-recipient', groupId, keyEpoch };
  try {
    return { status: 'ok', groupId, keyEpoch, key: openGroupKeyWith(box, entry.wrap) };
  } catch (error) {
    logFailure('[group-transport] KeyUpdate 开封失败,丢弃:')(error);
    return { status: 'invalid' };
  }
}

const publishSealed = (
  sending: PrivacyGroupSending,
  { keyEpoch, key }: Sealing,
  body: Uint8Array,
  remarks: HeadRemarks = {},
): Promise<void> =>
  publish(sending, remarks, (nonce) => ({
    keyEpoch,
    ...sealGroupText(key, body, sending.groupId, keyEpoch, nonce),
  }));

async function publish(
  sending: PrivacyGroupSending,
  remarks: HeadRemarks,
  seal: (nonce: Uint8Array) => Sealed,
): Promise<void> {
  const { transport, identity, groupId } = sending;
  const { secretKey, publicKey: signPub } = identity.sign;
  const head = headOf(sending, remarks);
  const sealed = seal(groupNonceOf(head));
  const { keyEpoch, nonce, ciphertext } = sealed;
  const signed = privacyCanon.msg(groupId, keyEpoch, signPub, nonce, ciphertext);
  const content: PrivacyGroupMessage = {
    groupId: hexToBytes(groupId),
    groupAddr: head.receiver,
    signPub,
    ...sealed,
    anonSig: anonSignCanonical(secretKey, signed),
    ...(head.messageType === MSG_TYPE.READ && { msgType: MSG_TYPE.READ }),
  };
  await publishToGroup(transport, head, encodePrivacyGroupMessage(content));
}

function headOf({ identity, groupId, ...stamp }: PrivacyGroupSending, remarks: HeadRemarks) {
  const deviceId = identity.sign.publicKey.subarray(0, DEVICE_ID_LENGTH);
  return outgoingHead(groupId, { sender: new Uint8Array(), deviceId }, stamp, remarks);
}

function decodeContent({ messageContent }: Message): PrivacyGroupMessage | null {
  const content = attempt(() => decodePrivacyGroupMessage(messageContent));
  return content?.groupId.length && content.signPub.length ? content : null;
}

/** Whether the sender has signed the message, and nobody has changed its `GroupHead` since. */
function isGenuine(message: Message, content: PrivacyGroupMessage): boolean {
  const { keyEpoch, signPub, nonce, ciphertext, anonSig } = content;
  const signed = privacyCanon.msg(
    bytesToHex(content.groupId),
    keyEpoch,
    signPub,
    nonce,
    ciphertext,
  );
  return anonVerifyCanonical(signPub, signed, anonSig) && !isGroupHeadAltered(message, nonce);
}

/** Returns null if `read` fails, because the bytes are then of another kind. */
function attempt<T>(read: () => T): T | null {
  try {
    return read();
  } catch {
    return null;
  }
}
