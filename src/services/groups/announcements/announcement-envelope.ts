import { concatBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { cutText } from '@/lib/cut-text';
import { logFailure } from '@/lib/errors';
import { openGroupText, sealGroupText } from '@/services/crypto/social-crypto';
import { utf8Decode } from '@/services/crypto/utf8';
import { announcementKey } from '@/services/groups/keys/group-key-chain';
import type { AnnouncementState } from '@/services/groups/requests/group-types';
import { u64BE } from '@/services/store/bytes';

// How a group's store keeps the announcement, which only the members can read:
//
//     1 byte    version
//     8 bytes   epoch of the group key that it depends on, big-endian
//    24 bytes   nonce
//    the rest   encrypted JSON: {"t": text, "by": author's DID without method or "", "at": time}
//
// Version 1 is encrypted with the group key itself. Version 2 is encrypted with a key made of it,
// which newcomers can get without the group key. Only the second is still written.
const NONCE_START = 9;
const NONCE_LENGTH = 24;
const CIPHERTEXT_START = NONCE_START + NONCE_LENGTH;
const TAG_LENGTH = 16;

/** Longest text of an announcement, in UTF-16 units. */
export const ANNOUNCE_MAX = 500;

export type Announcement = NonNullable<AnnouncementState['plain']>;

interface Envelope {
  ver: 1 | 2;
  keyEpoch: number;
  nonce: Uint8Array;
  ciphertext: Uint8Array;
}

type KeyOf = (epoch: number) => Uint8Array | null | undefined;

export const encodeAnnouncePlain = ({ text, by, at }: Announcement): Uint8Array =>
  utf8ToBytes(JSON.stringify({ t: text, by, at }));

/** Reads an announcement that was decrypted. Null if the bytes hold no text. */
export function decodeAnnouncePlain(bytes: Uint8Array): Announcement | null {
  try {
    const { t: text, by, at } = Object(JSON.parse(utf8Decode(bytes)));
    if (typeof text !== 'string') return null;
    return {
      text: cutText(text, ANNOUNCE_MAX),
      by: typeof by === 'string' ? by : '',
      at: typeof at === 'number' ? at : 0,
    };
  } catch {
    return null;
  }
}

export function packAnnounceEnc(
  keyEpoch: number,
  nonce: Uint8Array,
  ciphertext: Uint8Array,
  ver: Envelope['ver'] = 2,
): Uint8Array {
  if (nonce.length !== NONCE_LENGTH) {
    throw new Error(`[group] 公告 nonce 必须 ${NONCE_LENGTH}B,实为 ${nonce.length}`);
  }
  const epoch = u64BE(Math.max(0, Math.trunc(keyEpoch)));
  return concatBytes(Uint8Array.of(ver), epoch, nonce, ciphertext);
}

/** Splits an encrypted announcement into its fields. Null if the bytes have another format. */
export function unpackAnnounceEnc(bytes: Uint8Array): Envelope | null {
  const ver = bytes[0];
  if (bytes.length < CIPHERTEXT_START + TAG_LENGTH || (ver !== 1 && ver !== 2)) return null;
  return {
    ver,
    keyEpoch: Number(new DataView(bytes.buffer, bytes.byteOffset).getBigUint64(1)),
    nonce: bytes.subarray(NONCE_START, CIPHERTEXT_START),
    ciphertext: bytes.subarray(CIPHERTEXT_START),
  };
}

export function sealAnnouncement(
  groupKey: Uint8Array,
  keyEpoch: number,
  groupId: string,
  plain: Announcement,
): Uint8Array {
  const key = announcementKey(groupKey, groupId, keyEpoch);
  const sealed = sealGroupText(key, encodeAnnouncePlain(plain), groupId, keyEpoch);
  return packAnnounceEnc(keyEpoch, sealed.nonce, sealed.ciphertext);
}

/** Decrypts an announcement. Returns null if that fails, and logs why. */
export function openAnnouncement(
  bytes: Uint8Array,
  groupId: string,
  groupKeyOf: KeyOf,
  announcementKeyOf: KeyOf = () => null,
): Announcement | null {
  const envelope = unpackAnnounceEnc(bytes);
  if (!envelope) {
    console.warn(`[announce] 信封不合法(版本/长度) len=${bytes.length} ver=${bytes[0]}`);
    return null;
  }
  const { ver, keyEpoch, nonce, ciphertext } = envelope;
  const groupKey = groupKeyOf(keyEpoch);
  const derived = groupKey && announcementKey(groupKey, groupId, keyEpoch);
  const key = ver === 1 ? groupKey : (announcementKeyOf(keyEpoch) ?? derived);
  if (!key) {
    console.warn(`[announce] 缺能开它的钥 ver=${ver} epoch=${keyEpoch} → 暂时读不出公告`);
    return null;
  }
  try {
    const plain = decodeAnnouncePlain(openGroupText(key, nonce, ciphertext, groupId, keyEpoch));
    if (!plain) console.warn('[announce] 解出来了但明文不合法(不是预期 JSON)');
    return plain;
  } catch (error) {
    logFailure(`[announce] 解密失败 epoch=${keyEpoch}`)(error);
    return null;
  }
}
