import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js';
import { messageOf } from '@/lib/errors';
import { primitives } from '@/platform/primitives';
import { largeBoxes } from '@/platform/primitives/large-boxes';
import { failingAs } from './checks';
import { MEDIA_MAX_BYTES } from './constants';
import { CryptoError } from './errors';
import { NONCE_LENGTH } from './nonce-seal';
import { aeadDecrypt, aeadEncrypt, randomBytes } from './primitives';

const CONTENT_KEY_LENGTH = 32;
const MEDIA_CONTEXT = utf8ToBytes('media:v1');

/** What a recipient needs to check and decrypt an uploaded file. */
export interface MediaRef {
  ck: Uint8Array;
  nonce: Uint8Array;
  /** The hash of the encrypted file, in hexadecimal. */
  sha256: string;
  /** The size of the original file in bytes. */
  size: number;
}

export interface SealedMedia {
  ciphertext: Uint8Array;
  ref: MediaRef;
}

export function sealMedia(plaintext: Uint8Array): SealedMedia {
  const { key, nonce } = newKeys(plaintext);
  const ciphertext = aeadEncrypt(key, nonce, plaintext, MEDIA_CONTEXT);
  const sha256 = bytesToHex(primitives.sha256(ciphertext));
  return { ciphertext, ref: { ck: key, nonce, sha256, size: plaintext.length } };
}

/** With `consume`, the input may be unusable afterwards, which saves a copy in memory. */
interface LargeMediaOptions {
  consume?: boolean;
}

/**
 * Encrypts a file, or a chunk of one. In the browser this runs in the background, so that the page
 * keeps responding.
 */
export async function sealLargeMedia(
  plaintext: Uint8Array,
  { consume }: LargeMediaOptions = {},
): Promise<SealedMedia> {
  const { key, nonce } = newKeys(plaintext);
  const { length: size } = plaintext;
  const options = { key, nonce, associatedData: MEDIA_CONTEXT, consume };
  const { bytes: ciphertext, sha256 } = await largeBoxes.seal(plaintext, options);
  return { ciphertext, ref: { ck: key, nonce, sha256, size } };
}

export function openMedia(ciphertext: Uint8Array, { ck, nonce, sha256 }: MediaRef): Uint8Array {
  if (bytesToHex(primitives.sha256(ciphertext)) !== sha256) throw wrongHash();
  return failingAs('MEDIA_DECRYPT_FAILED', NOT_OPENED, () =>
    aeadDecrypt(ck, nonce, ciphertext, MEDIA_CONTEXT),
  );
}

export async function openLargeMedia(
  ciphertext: Uint8Array,
  { ck, nonce, sha256 }: MediaRef,
  { consume }: LargeMediaOptions = {},
): Promise<Uint8Array> {
  const options = { key: ck, nonce, associatedData: MEDIA_CONTEXT, consume };
  const { bytes } = await largeBoxes.open(ciphertext, sha256, options).catch((error) => {
    throw new CryptoError('MEDIA_DECRYPT_FAILED', NOT_OPENED + messageOf(error));
  });
  if (!bytes) throw wrongHash();
  return bytes;
}

const NOT_OPENED = '媒体解密失败（错 CK / nonce 或密文被篡改）：';

function newKeys({ length }: Uint8Array): { key: Uint8Array; nonce: Uint8Array } {
  if (length > MEDIA_MAX_BYTES) {
    throw new CryptoError(
      'INVALID_INPUT',
      `媒体明文 ${length}B 超过一次性加密上限 ${MEDIA_MAX_BYTES}B（分块流式后置）。`,
    );
  }
  return { key: randomBytes(CONTENT_KEY_LENGTH), nonce: randomBytes(NONCE_LENGTH) };
}

const wrongHash = () =>
  new CryptoError(
    'MEDIA_DECRYPT_FAILED',
    '媒体密文哈希与 MediaRef.sha256 不符（取错对象 / 损坏 / 篡改）。',
  );
