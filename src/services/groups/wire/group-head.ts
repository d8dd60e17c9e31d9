import { bytesToHex, concatBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { equals } from 'uint8arrays/equals';
import { primitives } from '@/platform/primitives';
import type { Message } from '@/services/wire/relay-codec';

/** What a message to a group says besides its content, as far as stores keep it. */
export type GroupHead = Pick<Message, 'messageId' | 'hlc' | 'messageType' | 'ackMarks'>;

/**
 * Everybody can publish on a group's topic, and the signature of a message doesn't cover its head. It
 * does cover the nonce, so that one tells which head belongs to the message:
 *
 *     4 bytes  "gh:1"
 *     8 bytes  digest of the head
 *    12 bytes  random, as the members share the key
 */
const MARK = utf8ToBytes('gh:1');
const DIGEST_END = 12;
const RANDOM_LENGTH = 12;

export const groupNonceOf = (head: GroupHead): Uint8Array =>
  concatBytes(MARK, digestOf(head), primitives.randomBytes(RANDOM_LENGTH));

/** Nonces without the mark pass: earlier versions drew them at random. */
export const isGroupHeadAltered = (head: GroupHead, nonce: Uint8Array): boolean =>
  equals(nonce.subarray(0, MARK.length), MARK) &&
  !equals(nonce.subarray(MARK.length, DIGEST_END), digestOf(head));

function digestOf({ messageId, hlc, messageType = 0, ackMarks = [] }: GroupHead): Uint8Array {
  const marks = ackMarks.map((mark) => `${bytesToHex(mark.senderDeviceId)}:${mark.watermarkSeq}`);
  const clock = [hlc?.physicalTime ?? 0, hlc?.logicalCounter ?? 0];
  const head = [messageType, messageId?.senderSeq ?? 0, ...clock, ...marks].join('|');
  return primitives.sha256(utf8ToBytes(head)).subarray(0, DIGEST_END - MARK.length);
}
