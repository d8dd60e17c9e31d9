import { bytesToHex, concatBytes, hexToBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { bodyOf, type Did } from '@/lib/did';
import { b64ToHex, hexToB64 } from '@/services/store/bytes';
import {
  anonSign,
  anonVerify,
  deriveGroupPseudonym,
  type GroupIdentity,
  generateGroupIdentity,
} from './group-identity';
import {
  generateGroupKey,
  groupMessageAad,
  openGroupMessage,
  sealGroupMessage,
} from './group-keys';
import { parseJson } from './json-records';
import { NONCE_LENGTH, sealWithNonce } from './nonce-seal';
import { deriveRemarkKey, openRemark, sealRemark } from './remark';
import { openSealedBox, sealToBox } from './sealed-box';

// This file encrypts contact remarks, group messages and announcements, and the keys of private
// groups. `IDENTITY_TAG` marks the user's own keys for a private group, so that nothing else that
// is encrypted with the same key can pass for them.

const IDENTITY_TAG = utf8ToBytes('privacy-gk:v1');

export {
  anonSign as anonSignCanonical,
  anonVerify as anonVerifyCanonical,
  deriveGroupPseudonym as pseudonymOf,
  deriveRemarkKey as deriveRemarkPdk,
  generateGroupIdentity as genGk,
  generateGroupKey as newGroupKey,
  openSealedBox as openGroupKeyWith,
  sealToBox as sealGroupKeyTo,
};

/**
 * Encrypts the name that the user has given to a contact. Returns base64, as the server expects it.
 */
export const sealContactRemark = (dataKey: Uint8Array, remark: string, peer: Did): string =>
  hexToB64(sealRemark(dataKey, remark, contactContext(peer)));

export const openContactRemark = (dataKey: Uint8Array, sealed: string, peer: Did): string =>
  openRemark(dataKey, b64ToHex(sealed), contactContext(peer));

/**
 * The text that ties an encrypted remark to its contact. It is the same for all spellings of the
 * DID, so the remark can be decrypted with any of them.
 */
const contactContext = (peer: Did): string => bodyOf(peer);

export const sealGroupText = (
  groupKey: Uint8Array,
  plaintext: Uint8Array,
  groupId: string,
  keyEpoch: number,
  nonce?: Uint8Array,
): { nonce: Uint8Array; ciphertext: Uint8Array } =>
  sealGroupMessage(groupKey, plaintext, groupMessageAad(groupId, keyEpoch), nonce);

export const openGroupText = (
  groupKey: Uint8Array,
  nonce: Uint8Array,
  ciphertext: Uint8Array,
  groupId: string,
  keyEpoch: number,
): Uint8Array => openGroupMessage(groupKey, nonce, ciphertext, groupMessageAad(groupId, keyEpoch));

/**
 * The user's keys for a private group as they are stored, in hexadecimal. Names and order must
 * never change. `ss` and `sp` are the secret and the public signing key, `bs` and `bp` the pair
 * that decrypts group keys, and `oa` is the owner's public signing key.
 */
interface StoredIdentity {
  ss: string;
  sp: string;
  bs: string;
  bp: string;
  oa: string;
}

/** Encrypts the user's keys for a private group, so that the user's other devices can load them. */
export function sealMyGk(
  dataKey: Uint8Array,
  { sign, box }: GroupIdentity,
  ownerAnon: Uint8Array,
  groupId: string,
): Uint8Array {
  const stored: StoredIdentity = {
    ss: bytesToHex(sign.secretKey),
    sp: bytesToHex(sign.publicKey),
    bs: bytesToHex(box.secretKey),
    bp: bytesToHex(box.publicKey),
    oa: bytesToHex(ownerAnon),
  };
  const plaintext = utf8ToBytes(JSON.stringify(stored));
  return sealWithNonce(dataKey, plaintext, identityContext(groupId));
}

export function openMyGk(
  dataKey: Uint8Array,
  sealed: Uint8Array,
  groupId: string,
): { gk: GroupIdentity; ownerAnon: Uint8Array } {
  const nonce = sealed.subarray(0, NONCE_LENGTH);
  const ciphertext = sealed.subarray(NONCE_LENGTH);
  const plaintext = openGroupMessage(dataKey, nonce, ciphertext, identityContext(groupId));
  const { ss, sp, bs, bp, oa } = parseJson(plaintext) as StoredIdentity;
  return {
    gk: {
      sign: { secretKey: hexToBytes(ss), publicKey: hexToBytes(sp) },
      box: { secretKey: hexToBytes(bs), publicKey: hexToBytes(bp) },
    },
    ownerAnon: hexToBytes(oa),
  };
}

const identityContext = (groupId: string): Uint8Array =>
  concatBytes(IDENTITY_TAG, hexToBytes(groupId));
