import { bytesToHex, concatBytes, hexToBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { equals } from 'uint8arrays/equals';
import { CodedError } from '@/lib/errors';
import { openGroupText, sealGroupText } from '@/services/crypto/social-crypto';
import type { PrivacyGroupMessage } from '@/services/wire/relay-codec';

// The content of a read receipt in a private group, in records of 40 bytes. The first records say
// up to which number each member's messages were read:
//
//    32 bytes  the member's signing key
//     8 bytes  the number, big-endian
//
// After them, the receipt may name the read messages one by one, encrypted for the group. This part
// begins with a record that contains the marker below and zeros. The encrypted references fill the
// first 32 bytes of each further record, and 16 bytes of the last one. The rest is zero.
const RECORD = 40;
const KEY_LENGTH = 32;
const LAST_PIECE = 16;
const MARKER = new Uint8Array(RECORD);
MARKER.set(utf8ToBytes('kelbo:private-read:v1'));

export interface PrivacyReadMark {
  signPubHex: string;
  seq: number;
}

export interface PrivacyReadReceipt {
  gid: string;
  marks: PrivacyReadMark[];
  /** References to the messages that were read, encrypted with the group key. */
  exact?: { epoch: number; nonce: Uint8Array; ciphertext: Uint8Array };
}

type Payload = Pick<PrivacyGroupMessage, 'ciphertext' | 'nonce' | 'keyEpoch'>;

/** `exact.references` name single messages that were read, each by 32 bytes in lower-case hex. */
export function encodePrivacyReadPayload(
  groupId: string,
  marks: readonly PrivacyReadMark[],
  exact: { key: Uint8Array; epoch: number; references: readonly string[] } | undefined,
  nonce: Uint8Array,
): Payload {
  const records = marks.map(encodeMark);
  if (!exact) return { ciphertext: concatBytes(...records), nonce, keyEpoch: 0 };

  const { key, epoch, references } = exact;
  const isWhole = references.every((reference) => /^[0-9a-f]{64}$/.test(reference));
  if (references.length === 0 || !isWhole) throw new CodedError('ERR_PRIVACY_READ_LENGTH');

  const sealed = sealGroupText(key, hexToBytes(references.join('')), groupId, epoch, nonce);
  const slots = new Uint8Array((references.length + 1) * RECORD);
  for (let piece = 0; piece <= references.length; piece += 1) {
    const start = piece * KEY_LENGTH;
    slots.set(sealed.ciphertext.subarray(start, start + KEY_LENGTH), piece * RECORD);
  }
  return { ciphertext: concatBytes(...records, MARKER, slots), nonce, keyEpoch: epoch };
}

/** Null if the payload is malformed. */
export function decodePrivacyReadPayload(
  gid: string,
  { ciphertext, nonce, keyEpoch }: Payload,
): PrivacyReadReceipt | null {
  if (ciphertext.length % RECORD !== 0) return null;
  const marks: PrivacyReadMark[] = [];
  for (let start = 0; start < ciphertext.length; start += RECORD) {
    const record = ciphertext.subarray(start, start + RECORD);
    if (equals(record, MARKER)) {
      const sealed = joinSlots(ciphertext.subarray(start + RECORD));
      return sealed && { gid, marks, exact: { epoch: keyEpoch, nonce, ciphertext: sealed } };
    }
    const mark = decodeMark(record);
    if (mark.seq > 0) marks.push(mark);
  }
  return { gid, marks };
}

/**
 * Decrypts the references to single messages. Fails if the receipt has none or the key is wrong.
 */
export function openPrivacyReadReferences(
  { gid, exact }: PrivacyReadReceipt,
  key: Uint8Array,
): string[] {
  if (!exact) throw new CodedError('ERR_PRIVACY_READ_EXTENSION_MISSING');
  const opened = openGroupText(key, exact.nonce, exact.ciphertext, gid, exact.epoch);
  if (opened.length === 0 || opened.length % KEY_LENGTH !== 0) {
    throw new CodedError('ERR_PRIVACY_READ_LENGTH');
  }
  return bytesToHex(opened).match(/.{64}/g) ?? [];
}

function encodeMark({ signPubHex, seq }: PrivacyReadMark): Uint8Array {
  const record = new Uint8Array(RECORD);
  record.set(hexToBytes(signPubHex));
  const view = new DataView(record.buffer, KEY_LENGTH);
  view.setUint32(0, Math.floor(seq / 2 ** 32));
  view.setUint32(4, seq % 2 ** 32);
  return record;
}

function decodeMark(record: Uint8Array): PrivacyReadMark {
  const view = new DataView(record.buffer, record.byteOffset + KEY_LENGTH);
  const seq = view.getUint32(0) * 2 ** 32 + view.getUint32(4);
  return { signPubHex: bytesToHex(record.subarray(0, KEY_LENGTH)), seq };
}

/**
 * Joins the pieces of the encrypted list that names the read messages. Each piece is the beginning
 * of a record. Null if there are too few records, or if the rest of one isn't zero.
 */
function joinSlots(slots: Uint8Array): Uint8Array | null {
  const count = slots.length / RECORD;
  if (count < 2) return null;
  const sealed = new Uint8Array((count - 1) * KEY_LENGTH + LAST_PIECE);
  for (let piece = 0; piece < count; piece += 1) {
    const slot = slots.subarray(piece * RECORD, (piece + 1) * RECORD);
    const end = piece === count - 1 ? LAST_PIECE : KEY_LENGTH;
    if (slot.subarray(end).some((byte) => byte !== 0)) return null;
    sealed.set(slot.subarray(0, end), piece * KEY_LENGTH);
  }
  return sealed;
}
