import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import { decMessageId, encMessageId, type MessageId } from './relay-codec';

/** Names a message, for example in the push that announces it. An encoded `MessageId` in hex. */
export type MessageRef = string;

export const messageRefHex = (id: MessageId): MessageRef => bytesToHex(encMessageId(id));

/** The sending device in a message's reference. Null if the reference names none or isn't valid. */
export const senderDeviceHexFromRef = (ref: unknown): string | null =>
  msgRefParts(ref)?.senderDeviceHex ?? null;

/**
 * The sending device and the group's address in a message's reference. The address is null if the
 * message didn't come on a group's topic. Returns null if the reference isn't valid.
 */
export function msgRefParts(
  ref: unknown,
): { senderDeviceHex: string | null; groupAddrHex: string | null } | null {
  if (typeof ref !== 'string' || ref === '') return null;
  try {
    const { senderDeviceId, groupId } = decMessageId(hexToBytes(ref));
    return { senderDeviceHex: hexOrNull(senderDeviceId), groupAddrHex: hexOrNull(groupId) };
  } catch {
    return null;
  }
}

/**
 * The id of the message in its chat. Wrong for messages in private groups: their id contains the
 * sender's whole public key, but the reference only its start. Null if the reference isn't valid.
 */
export function messageIdFromRef(ref: MessageRef): string | null {
  try {
    const { senderDeviceId, senderSeq } = decMessageId(hexToBytes(ref));
    return `${bytesToHex(senderDeviceId)}:${senderSeq}`;
  } catch {
    return null;
  }
}

const hexOrNull = (bytes: Uint8Array | undefined): string | null =>
  bytes?.length ? bytesToHex(bytes) : null;
