import { numberToBytesBE } from '@noble/curves/utils.js';
import { concatBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { failingAs, requireNatural } from './checks';
import { NONCE_LENGTH } from './nonce-seal';
import { aeadDecrypt, aeadEncrypt, randomBytes } from './primitives';

const GROUP_KEY_LENGTH = 32;
const EPOCH_LENGTH = 8;

/** Group keys by key epoch. Functions return a new ring and don't change the old one. */
export type GroupKeyRing = ReadonlyMap<number, Uint8Array>;

export const generateGroupKey = (): Uint8Array => randomBytes(GROUP_KEY_LENGTH);

/**
 * These bytes bind an encrypted message to its group and key epoch, so that it can't be passed off
 * as one of another group.
 */
export function groupMessageAad(groupId: string, keyEpoch: number): Uint8Array {
  requireNatural('key_epoch', keyEpoch);
  return concatBytes(utf8ToBytes(groupId), numberToBytesBE(keyEpoch, EPOCH_LENGTH));
}

export function sealGroupMessage(
  groupKey: Uint8Array,
  plaintext: Uint8Array,
  aad: Uint8Array,
  nonce = randomBytes(NONCE_LENGTH),
): { nonce: Uint8Array; ciphertext: Uint8Array } {
  return { nonce, ciphertext: aeadEncrypt(groupKey, nonce, plaintext, aad) };
}

export const openGroupMessage = (
  groupKey: Uint8Array,
  nonce: Uint8Array,
  ciphertext: Uint8Array,
  aad: Uint8Array,
): Uint8Array =>
  failingAs('GROUP_MSG_DECRYPT_FAILED', '群消息解密失败（群钥 / 纪元不匹配或密文被篡改）：', () =>
    aeadDecrypt(groupKey, nonce, ciphertext, aad),
  );

export const emptyKeyRing = (): GroupKeyRing => new Map();

export function addGroupKey(ring: GroupKeyRing, keyEpoch: number, key: Uint8Array): GroupKeyRing {
  requireNatural('key_epoch', keyEpoch);
  return new Map(ring).set(keyEpoch, key);
}

export const selectGroupKey = (ring: GroupKeyRing, keyEpoch: number): Uint8Array | undefined =>
  ring.get(keyEpoch);

export const pruneGroupKeys = (ring: GroupKeyRing, keyEpochs: number[]): GroupKeyRing =>
  new Map(Array.from(ring).filter(([keyEpoch]) => keyEpochs.includes(keyEpoch)));
