import { bytesToHex } from '@noble/hashes/utils.js';
import { bodyOf, type DidHex } from '@/lib/did';
import { messageOf } from '@/lib/errors';
import type { DeviceSession } from '@/services/e2ee/device-record';
import { loadSessionGen } from '@/services/e2ee/ratchet-store';
import { shouldJournal } from '@/services/relay/inbound/protocol-policy';
import {
  counterpartOf,
  envelopeFromMessage,
  journalIdOf,
  messageFromEnvelope,
  type RelayEnvelope,
  senderAddress,
} from '@/services/relay/inbound/relay-envelope';
import { hasWrapForDevice } from '@/services/relay/wire-bundle';
import { messageKind } from '@/services/wire/message-kinds';
import { decodeMessage, encodeMessage } from '@/services/wire/relay-codec';
import type { PendingInboundItem } from './create-pending-inbound-dao';

/**
 * Whether the journal should keep the message. It keeps no receipts of groups, and no receipts of
 * 1:1 chats that aren't decrypted yet: if one is lost, the next receipt says the same.
 */
export function isWorthKeeping(message: RelayEnvelope, { deviceId }: DeviceSession): boolean {
  const { handler } = messageKind(message.messageType);
  return shouldJournal({
    isOwnEcho: false,
    bypassDelivered: false,
    hasMyWrap: hasWrapForDevice(message.bundle, deviceId),
    isReceipt: handler === 'group receipts' || (handler === 'receipts' && !message.plaintext),
  });
}

export const ownHexOf = ({ did }: DeviceSession): DidHex => bodyOf(did);

export const headOf = (message: RelayEnvelope, ownHex: DidHex) => ({
  id: journalIdOf(message),
  peerDid: counterpartOf(message, ownHex),
  senderHex: bytesToHex(message.sender),
  deviceHex: bytesToHex(message.deviceId),
  seq: message.seq,
});

export const rowOf = (message: RelayEnvelope, ownHex: DidHex) => ({
  ...headOf(message, ownHex),
  messageType: message.messageType,
  wire: encodeMessage(messageFromEnvelope(message)),
  plaintext: message.plaintext ?? null,
});

/**
 * How many sessions with each sending device were dropped before the current one. The map's keys
 * are the addresses of the devices.
 */
export async function sessionGens(
  messages: readonly RelayEnvelope[],
): Promise<Map<string, number>> {
  const gens = new Map<string, number>();
  for (const message of messages) {
    const address = senderAddress(message);
    if (gens.has(address)) continue;
    gens.set(
      address,
      await loadSessionGen(bytesToHex(message.sender), bytesToHex(message.deviceId)),
    );
  }
  return gens;
}

/**
 * Reads a decrypted message from its row in the journal. If it came live, the time of its arrival
 * stands for that at the store, which is almost the same. A row that can't be read gives nothing and
 * stays, so that the fault can be examined.
 */
export function openedMessage(row: PendingInboundItem): RelayEnvelope[] {
  const { id, wire, plaintext, firstSeen } = row;
  try {
    const envelope = envelopeFromMessage(decodeMessage(wire));
    const serverTimestamp = envelope.serverTimestamp || firstSeen;
    return [{ ...envelope, serverTimestamp, plaintext }];
  } catch (error) {
    console.warn('[journal] 重放:存下的字节解析不了,保留该行供排查:', id, messageOf(error));
    return [];
  }
}
