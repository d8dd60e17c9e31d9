import { bytesToHex, concatBytes, hexToBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { failingAs } from './checks';
import { CryptoError, type CryptoErrorCode } from './errors';
import { aeadDecrypt, aeadEncrypt, randomBytes } from './primitives';
import { utf8Decode } from './utf8';

// This file encrypts with keys that are used more than once. A random nonce is put in front of the
// encrypted data.

export const NONCE_LENGTH = 24;

export function sealWithNonce(
  key: Uint8Array,
  plaintext: Uint8Array,
  associatedData: Uint8Array,
): Uint8Array {
  const nonce = randomBytes(NONCE_LENGTH);
  return concatBytes(nonce, aeadEncrypt(key, nonce, plaintext, associatedData));
}

export function openWithNonce(
  key: Uint8Array,
  sealed: Uint8Array,
  { associatedData, tooShort }: { associatedData: Uint8Array; tooShort: string },
): Uint8Array {
  if (sealed.length <= NONCE_LENGTH) throw new CryptoError('INVALID_INPUT', tooShort);
  return aeadDecrypt(
    key,
    sealed.subarray(0, NONCE_LENGTH),
    sealed.subarray(NONCE_LENGTH),
    associatedData,
  );
}

/** Encrypts a text. The result is hexadecimal. */
export const sealText = (key: Uint8Array, text: string, associatedText: string): string =>
  bytesToHex(sealWithNonce(key, utf8ToBytes(text), utf8ToBytes(associatedText)));

/**
 * Decrypts a text that `sealText` has encrypted. Error messages call the text by the name in
 * `field`.
 */
export function openText(
  key: Uint8Array,
  sealedHex: string,
  associatedText: string,
  failure: { field: string; code: CryptoErrorCode; message: string },
): string {
  const sealed = failingAs('INVALID_INPUT', `${failure.field} 非法十六进制：`, () =>
    hexToBytes(sealedHex),
  );
  const plaintext = failingAs(failure.code, failure.message, () =>
    openWithNonce(key, sealed, {
      associatedData: utf8ToBytes(associatedText),
      tooShort: `${failure.field} 密文长度非法。`,
    }),
  );
  return utf8Decode(plaintext);
}
