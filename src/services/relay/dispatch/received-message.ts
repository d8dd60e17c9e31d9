import { bytesToHex } from '@noble/hashes/utils.js';
import { equals } from 'uint8arrays/equals';
import { type Did, normalizeDid } from '@/lib/did';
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
    ownDid: didOf(ownBody),
    senderDid: didOf(sender),
    peer: counterpart.length > 0 ? didOf(counterpart) : undefined,
    fromSelf,
    toSelf: equals(receiver, ownBody),
    deviceHex: bytesToHex(deviceId),
    ref: messageRefHex({ senderDeviceId: deviceId, senderSeq: seq }),
  };
}

const didOf = (body: Uint8Array): Did => normalizeDid(bytesToHex(body));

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
