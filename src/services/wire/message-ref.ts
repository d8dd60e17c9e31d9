import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import { decMessageId, encMessageId, type MessageId } from './relay-codec';

/** Names a relay message in calls, receipts and pushes: an encoded `MessageId` in hex. */
export type MessageRef = string;

export const messageRefHex = (id: MessageId): MessageRef => bytesToHex(encMessageId(id));

/** Null when there is no device in the reference, or no reference at all. */
export const senderDeviceHexFromRef = (ref: unknown): string | null =>
  msgRefParts(ref)?.senderDeviceHex ?? null;

/** With a group's address the message came on that group's topic. Null for what is no reference. */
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

/** The id of the message in its chat, but for private groups. Null for what is no reference. */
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
