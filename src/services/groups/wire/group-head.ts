import { bytesToHex, concatBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { equals } from 'uint8arrays/equals';
import { primitives } from '@/platform/primitives';
import type { Message } from '@/services/wire/relay-codec';

/**
 * The unencrypted fields of a group message that its nonce protects. `timestamp` and the references
 * to other messages aren't protected.
 */
export type GroupHead = Pick<Message, 'messageId' | 'hlc' | 'messageType' | 'ackMarks'>;

/**
 * Protects the fields in `GroupHead`. Anybody can publish to a group's topic, and the signature
 * covers the nonce but not all of these fields. So the nonce contains a digest of them:
 *
 *     4 bytes  "gh:1"
 *     8 bytes  digest of the fields
 *    12 bytes  random, because no nonce may be used twice with the group's key
 */
const MARK = utf8ToBytes('gh:1');
const DIGEST_END = 12;
const RANDOM_LENGTH = 12;

export const groupNonceOf = (head: GroupHead): Uint8Array =>
  concatBytes(MARK, digestOf(head), primitives.randomBytes(RANDOM_LENGTH));

/**
 * Whether a field in `GroupHead` was changed after the encryption. Always false for messages from
 * earlier versions of the app, whose nonces contain no digest.
 */
export const isGroupHeadAltered = (head: GroupHead, nonce: Uint8Array): boolean =>
  equals(nonce.subarray(0, MARK.length), MARK) &&
  !equals(nonce.subarray(MARK.length, DIGEST_END), digestOf(head));

function digestOf({ messageId, hlc, messageType = 0, ackMarks = [] }: GroupHead): Uint8Array {
  const marks = ackMarks.map((mark) => `${bytesToHex(mark.senderDeviceId)}:${mark.watermarkSeq}`);
  const clock = [hlc?.physicalTime ?? 0, hlc?.logicalCounter ?? 0];
  const head = [messageType, messageId?.senderSeq ?? 0, ...clock, ...marks].join('|');
  return primitives.sha256(utf8ToBytes(head)).subarray(0, DIGEST_END - MARK.length);
}
