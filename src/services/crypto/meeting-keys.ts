import { concatBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { requireNatural } from './checks';
import { MEETING_ID_LENGTH, MEETING_SECRET_LENGTH, SFRAME_KEY_LENGTH } from './constants';
import { CryptoError } from './errors';
import { deriveKey, randomBytes } from './primitives';

export {
  base64UrlDecode as decodeMeetingId,
  base64UrlEncode as encodeMeetingId,
} from './base64url';

const KEY_INDEX_RANGE = 256;

/** Encrypts the sound and picture of one participant. */
export interface SframeSenderKey {
  key: Uint8Array;
  /** Tells receivers from which generation of the meeting's secret the key was derived. */
  keyIndex: number;
}

export const generateMeetingSecret = (): Uint8Array => randomBytes(MEETING_SECRET_LENGTH);

export const generateMeetingId = (): Uint8Array => randomBytes(MEETING_ID_LENGTH);

export function deriveSframeSender(
  secret: Uint8Array,
  meetingId: Uint8Array,
  senderDid: string,
  generation: number,
): SframeSenderKey {
  const keyIndex = sframeKeyIndex(generation);
  return {
    key: deriveSframeSenderKey(deriveSframeBaseKey(secret, meetingId), senderDid),
    keyIndex,
  };
}

export function sframeKeyIndex(generation: number): number {
  requireNatural('generation', generation);
  return generation % KEY_INDEX_RANGE;
}

export function deriveSframeBaseKey(secret: Uint8Array, meetingId: Uint8Array): Uint8Array {
  requireLength('mms', secret, MEETING_SECRET_LENGTH);
  if (meetingId.length === 0) throw new CryptoError('INVALID_INPUT', 'meetingId 不得为空。');
  return deriveKey(secret, {
    salt: concatBytes(utf8ToBytes('zq-sframe|'), meetingId),
    info: 'sframe:meeting:v2',
    length: SFRAME_KEY_LENGTH,
  });
}

/**
 * Derives the key with which a participant encrypts sound and picture. All others derive the same
 * key, so the DID must be in its canonical form.
 */
export function deriveSframeSenderKey(baseKey: Uint8Array, senderDid: string): Uint8Array {
  requireLength('kBase', baseKey, SFRAME_KEY_LENGTH);
  if (senderDid === '') throw new CryptoError('INVALID_INPUT', 'senderDid 不得为空串。');
  return deriveKey(baseKey, {
    salt: utf8ToBytes(senderDid),
    info: 'snd',
    length: SFRAME_KEY_LENGTH,
  });
}

function requireLength(name: string, { length }: Uint8Array, expected: number): void {
  if (length !== expected) {
    throw new CryptoError('INVALID_INPUT', `${name} 必须为 ${expected} 字节，收到 ${length}。`);
  }
}
