/**
 * Binds the readable fields of a 1:1 message to its encrypted content, through the nonce with which
 * the content is encrypted:
 *
 *      8 bytes  "head:v1:"
 *     16 bytes  of the SHA-256 over "receiver|type|number|clock|counter", the receiver in hex
 *
 * Otherwise anybody who saw the message could publish it again for another conversation, or as
 * another type, and the author's other devices would accept it.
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

/**
 * Computes the nonce for encrypting a message's content from its readable fields. An attacker who
 * changes these fields would also have to replace the nonce, and then the content can't be
 * decrypted. The nonce needn't be random, because each content has its own key.
 */
export function nonceOf({ receiver, seq, hlc, messageType = MSG_TYPE.MESSAGE }: Head): Uint8Array {
  // A text may become a `HELLO` when it is encrypted, because only then is it known whether it
  // begins a session. So both types count as the same.
  const type = messageType === MSG_TYPE.HELLO ? MSG_TYPE.MESSAGE : messageType;
  const head = [bytesToHex(receiver), type, seq, hlc.l, hlc.c].join('|');
  return concatBytes(MARK, primitives.sha256(utf8ToBytes(head)).subarray(0, DIGEST_BYTES));
}

/**
 * Whether a message's content was encrypted for exactly these readable fields. Only the author and
 * the receiver could have encrypted it again with other fields.
 */
export const isHeadProven = (head: Head, nonce: Uint8Array | undefined): boolean =>
  nonce !== undefined && equals(nonce, nonceOf(head));

/**
 * Whether somebody has changed a message's readable fields after it was encrypted. Messages with a
 * random nonce pass, because some senders don't protect these fields.
 */
export const isHeadAltered = (head: Head, nonce: Uint8Array | undefined): boolean =>
  nonce !== undefined &&
  equals(nonce.subarray(0, MARK.length), MARK) &&
  !equals(nonce, nonceOf(head));
