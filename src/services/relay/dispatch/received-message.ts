import { bytesToHex } from '@noble/hashes/utils.js';
import { equals } from 'uint8arrays/equals';
import { canonicalDid, type Did } from '@/lib/did';
import { receivedDid } from '@/lib/received-values';
import type { RelayEnvelope } from '@/services/relay/inbound/relay-envelope';
import { type MessageRef, messageRefHex } from '@/services/wire/message-ref';

/** A received message, with the conversation that it belongs to. */
export interface ReceivedMessage {
  message: RelayEnvelope;
  ownDid: Did;
  senderDid: Did;
  /** The other party of the conversation. Undefined if the message names none. */
  peer: Did | undefined;
  /** Whether the user has sent the message from another device. */
  fromSelf: boolean;
  toSelf: boolean;
  deviceHex: string;
  ref: MessageRef;
}

export function readReceived(message: RelayEnvelope, ownBody: Uint8Array): ReceivedMessage {
  const { sender, receiver, deviceId, seq } = message;
  const fromSelf = equals(sender, ownBody);
  const counterpart = fromSelf ? receiver : sender;
  return {
    message,
    ownDid: canonicalDid(bytesToHex(ownBody)),
    senderDid: canonicalDid(bytesToHex(sender)),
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
