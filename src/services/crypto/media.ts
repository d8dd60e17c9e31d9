import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js';
import { primitives } from '@/platform/primitives';
import { failingAs } from './checks';
import { MEDIA_MAX_BYTES } from './constants';
import { CryptoError } from './errors';
import { NONCE_LENGTH } from './nonce-seal';
import { aeadDecrypt, aeadEncrypt, randomBytes } from './primitives';

const CONTENT_KEY_LENGTH = 32;
const MEDIA_CONTEXT = utf8ToBytes('media:v1');

/** What a recipient needs to check and open an uploaded object. */
export interface MediaRef {
  ck: Uint8Array;
  nonce: Uint8Array;
  /** Of the ciphertext, hex. */
  sha256: string;
  /** Of the plaintext, in bytes. */
  size: number;
}

export function sealMedia(plaintext: Uint8Array): { ciphertext: Uint8Array; ref: MediaRef } {
  const size = plaintext.length;
  if (size > MEDIA_MAX_BYTES) {
    throw new CryptoError(
      'INVALID_INPUT',
      `媒体明文 ${size}B 超过一次性加密上限 ${MEDIA_MAX_BYTES}B（分块流式后置）。`,
    );
  }
  const ck = randomBytes(CONTENT_KEY_LENGTH);
  const nonce = randomBytes(NONCE_LENGTH);
  const ciphertext = aeadEncrypt(ck, nonce, plaintext, MEDIA_CONTEXT);
  return { ciphertext, ref: { ck, nonce, sha256: hashOf(ciphertext), size } };
}

export function openMedia(ciphertext: Uint8Array, { ck, nonce, sha256 }: MediaRef): Uint8Array {
  if (hashOf(ciphertext) !== sha256) {
    throw new CryptoError(
      'MEDIA_DECRYPT_FAILED',
      '媒体密文哈希与 MediaRef.sha256 不符（取错对象 / 损坏 / 篡改）。',
    );
  }
  return failingAs('MEDIA_DECRYPT_FAILED', '媒体解密失败（错 CK / nonce 或密文被篡改）：', () =>
    aeadDecrypt(ck, nonce, ciphertext, MEDIA_CONTEXT),
  );
}

const hashOf = (ciphertext: Uint8Array): string => bytesToHex(primitives.sha256(ciphertext));
