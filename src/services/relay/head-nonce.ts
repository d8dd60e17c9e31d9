import { bytesToHex, concatBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { equals } from 'uint8arrays/equals';
import { primitives } from '@/platform/primitives';
import { MSG_TYPE } from '@/services/wire/message-types';

interface Head {
  receiver: Uint8Array;
  seq: number;
  messageType?: number | undefined;
}

const MARK = utf8ToBytes('head:v1:');

/** Each body has a key of its own, so its nonce needn't be random. Changed, the body doesn't open. */
export function nonceOf({ receiver, seq, messageType = MSG_TYPE.MESSAGE }: Head): Uint8Array {
  const type = messageType === MSG_TYPE.HELLO ? MSG_TYPE.MESSAGE : messageType;
  const digest = primitives.sha256(utf8ToBytes(`${bytesToHex(receiver)}|${type}|${seq}`));
  return concatBytes(MARK, digest.subarray(0, 16));
}

/** Senders that draw their nonces at random pass. */
export const isHeadAltered = (head: Head, nonce: Uint8Array = new Uint8Array()): boolean =>
  equals(nonce.subarray(0, MARK.length), MARK) && !equals(nonce, nonceOf(head));
