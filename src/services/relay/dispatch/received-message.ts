import { bytesToHex } from '@noble/hashes/utils.js';
import { equals } from 'uint8arrays/equals';
import { canonicalDid } from '@/lib/did';
import { receivedDid } from '@/lib/received-values';
import type { RelayEnvelope } from '@/services/relay/inbound/relay-envelope';
import { messageRefHex } from '@/services/wire/message-ref';

export type ReceivedMessage = ReturnType<typeof readReceived>;

/** Finds out which conversation a received message belongs to. */
export function readReceived(message: RelayEnvelope, ownBody: Uint8Array) {
  const { sender, receiver, deviceId, seq } = message;
  /** Whether the user has sent the message from another device. */
  const fromSelf = equals(sender, ownBody);
  const counterpart = fromSelf ? receiver : sender;
  return {
    message,
    ownDid: canonicalDid(bytesToHex(ownBody)),
    senderDid: canonicalDid(bytesToHex(sender)),
    /** The other party of the conversation. Undefined if the message names none. */
    peer: receivedDid(bytesToHex(counterpart)),
    fromSelf,
    toSelf: equals(receiver, ownBody),
    deviceHex: bytesToHex(deviceId),
    ref: messageRefHex({ senderDeviceId: deviceId, senderSeq: seq }),
  };
}

/**
 * Decodes a message, or logs why that isn't possible and returns undefined. Damaged bytes stay
 * damaged, so the message needn't be tried again.
 */
export function decodeOrLog<T>(decode: () => T, log: (error: unknown) => void): T | undefined {
  try {
    return decode();
  } catch (error) {
    log(error);
    return undefined;
  }
}
