import { bytesToHex, hexToBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { serverTimeNow } from '@/core/server-clock';
import { receivedMessageName } from '@/lib/received-values';
import type { MessageRowId } from '@/services/chat/chat-records';
import type { LinkPreview } from '@/services/chat/link-preview';
import { anchorFromLocalId, type MessageAnchor } from '@/services/chat/messages/message-ids';
import { utf8Decode } from '@/services/crypto/utf8';
import { MSG_TYPE } from '@/services/wire/message-types';
import type { MessageId } from '@/services/wire/relay-codec';
import { groupAddr } from './addresses';
import {
  decodeEnvelope,
  editTimeOf,
  encodeEnvelope,
  fromEnvPreview,
  toEnvPreview,
} from './content-envelope';

// This file reads and writes reactions and edits, which are encrypted inside messages. All kinds of
// conversations share this format. In it, `REMOVE` takes back a reaction.

const REMOVE = 2;
/**
 * How many hex digits of a sender's device id are used to name a message. Members of private groups
 * are named by their signing key, which is cut to this length.
 */
const DEVICE_DIGITS = 32;

export type ReactionChange = 'add' | 'remove';

export interface TextChange {
  text: string;
  preview?: LinkPreview | undefined;
  /** When the author edited the text. 0 if they never did, and only a link card is added. */
  editedAt?: number | undefined;
}

/**
 * How a reaction or an edit names the message that it changes. Null for a message that exists only
 * on this device.
 */
export function anchorOf(id: MessageRowId, groupId?: string): MessageId | null {
  const anchor = anchorFromLocalId(id);
  if (!anchor) return null;
  const { deviceHex, seq: senderSeq } = anchor;
  return {
    senderDeviceId: hexToBytes(deviceHex.slice(0, DEVICE_DIGITS)),
    senderSeq,
    ...(groupId && { groupId: groupAddr(hexToBytes(groupId)) }),
  };
}

/**
 * Writes a reaction. `reactorDid` is empty in private groups, where members don't know each other's
 * identities.
 */
export const encodeReaction = (
  anchorMsgId: MessageId,
  id: MessageRowId,
  emoji: string,
  change: ReactionChange,
  reactorDid: Uint8Array,
): Uint8Array =>
  encodeEnvelope({
    msgType: MSG_TYPE.REACTION,
    anchorMsgId,
    reaction: {
      targetMsgId: utf8ToBytes(id),
      reactorDid,
      emoji,
      op: change === 'remove' ? REMOVE : 1,
      hlc: { physicalTime: serverTimeNow(), logicalCounter: 0 },
    },
  });

export const encodeEdit = (
  anchorMsgId: MessageId,
  { text, preview, editedAt }: TextChange,
): Uint8Array =>
  encodeEnvelope({
    ...{ msgType: MSG_TYPE.EDIT, anchorMsgId, bodyInline: text },
    ...(preview && { linkPreview: toEnvPreview(preview) }),
    ...(editedAt !== undefined && { editedAt }),
  });

/**
 * Reads a received reaction. Null if it names no message. Fails for damaged bytes, as does
 * `decodeEdit`.
 */
export function decodeReaction(
  content: Uint8Array,
): { id: MessageRowId; emoji: string; change: ReactionChange } | null {
  const { reaction } = decodeEnvelope(content);
  if (!reaction?.targetMsgId.length) return null;
  const { targetMsgId, emoji, op } = reaction;
  const id = receivedMessageName(utf8Decode(targetMsgId));
  return id ? { id, emoji, change: op === REMOVE ? 'remove' : 'add' } : null;
}

export function decodeEdit(
  content: Uint8Array,
  message: Parameters<typeof editTimeOf>[1],
): (TextChange & { id: MessageRowId; anchor: MessageAnchor; editedAt: number }) | null {
  const envelope = decodeEnvelope(content);
  const { anchorMsgId, bodyInline: text = '', linkPreview } = envelope;
  if (!anchorMsgId) return null;
  const anchor = {
    deviceHex: bytesToHex(anchorMsgId.senderDeviceId),
    seq: anchorMsgId.senderSeq,
  };
  const id = receivedMessageName(`${anchor.deviceHex}:${anchor.seq}`);
  if (!id) return null;
  return {
    id,
    anchor,
    text,
    editedAt: editTimeOf(envelope, message),
    preview: fromEnvPreview(linkPreview),
  };
}
