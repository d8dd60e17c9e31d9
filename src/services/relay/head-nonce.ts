/**
 * Binds what a 1:1 message says in the open to what it seals, through the nonce of its body:
 *
 *      8 bytes  "head:v1:"
 *     16 bytes  of the SHA-256 over "receiver|type|number|clock|counter", the receiver in hex
 *
 * Without it, anybody who saw the message could publish it again for another conversation or as
 * something else, and the author's other devices would believe it.
 */
import { bytesToHex, concatBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { equals } from 'uint8arrays/equals';
import { primitives } from '@/platform/primitives';
import { MSG_TYPE } from '@/services/wire/message-types';
import type { HlcStamp } from './addresses';

interface Head {
  receiver: Uint8Array;
  seq: number;
  hlc: HlcStamp;
  messageType?: number | undefined;
}

const MARK = utf8ToBytes('head:v1:');
const DIGEST_BYTES = 16;

/** Each body has a key of its own, so its nonce needn't be random. Changed, the body doesn't open. */
export function nonceOf({ receiver, seq, hlc, messageType = MSG_TYPE.MESSAGE }: Head): Uint8Array {
  // Whether a text also opens a session is known only when it is sealed.
  const type = messageType === MSG_TYPE.HELLO ? MSG_TYPE.MESSAGE : messageType;
  const head = [bytesToHex(receiver), type, seq, hlc.l, hlc.c].join('|');
  return concatBytes(MARK, primitives.sha256(utf8ToBytes(head)).subarray(0, DIGEST_BYTES));
}

/** Whether the body was made for this very head. Only its author and its receiver can wrap it again. */
export const isHeadProven = (head: Head, nonce: Uint8Array | undefined): boolean =>
  nonce !== undefined && equals(nonce, nonceOf(head));

/** Senders that draw their nonces at random pass. */
export const isHeadAltered = (head: Head, nonce: Uint8Array | undefined): boolean =>
  nonce !== undefined &&
  equals(nonce.subarray(0, MARK.length), MARK) &&
  !equals(nonce, nonceOf(head));
