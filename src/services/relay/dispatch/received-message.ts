import { bytesToHex } from '@noble/hashes/utils.js';
import { equals } from 'uint8arrays/equals';
import { type Did, normalizeDid } from '@/lib/did';
import type { RelayEnvelope } from '@/services/relay/inbound/relay-envelope';
import { type MessageRef, messageRefHex } from '@/services/wire/message-ref';

/** A message with what follows from who sent it to whom. */
export interface ReceivedMessage {
  message: RelayEnvelope;
  ownDid: Did;
  senderDid: Did;
  /** The other party of the conversation; nothing when the message names none. */
  peer: Did | undefined;
  /** Another own device sent it. */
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

/** Damaged bytes never get better, so the message that holds them is done with. */
export function decodeOrLog<T>(decode: () => T, log: (error: unknown) => void): T | undefined {
  try {
    return decode();
  } catch (error) {
    log(error);
    return undefined;
  }
}
