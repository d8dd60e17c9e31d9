import { bytesToHex, hexToBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { primitives } from '@/platform/primitives';
import { WRAP_KEY_LENGTH } from './constants';
import { CryptoError } from './errors';
import { openText, openWithNonce, sealText, sealWithNonce } from './nonce-seal';
import { deriveKey, type KeyPair, randomBytes } from './primitives';
import { utf8Decode } from './utf8';

const IDENTITY_KEY_LENGTH = 32;
const BACKUP_CONTEXT = utf8ToBytes('backup:v1');

/** The encrypted data that restores an identity on a new device. Both fields are hexadecimal. */
export interface SealedBackup {
  /** The encrypted account key. */
  encBlob: string;
  /** The encrypted salt from which the account seed was calculated. */
  encSalt: string;
}

export const generateWrapKey = (): Uint8Array => randomBytes(WRAP_KEY_LENGTH);

/**
 * Derives the key that encrypts the backup. `label` is the two-step password exactly as the user
 * has typed it, or empty if there is none.
 */
export const deriveContentKey = (wrapKey: Uint8Array, label: string): Uint8Array =>
  deriveKey(wrapKey, { salt: utf8ToBytes(label), info: 'content-key:v1', length: WRAP_KEY_LENGTH });

export const sealBackup = (ik: KeyPair, salt: string, contentKey: Uint8Array): SealedBackup => ({
  encBlob: bytesToHex(sealWithNonce(contentKey, ik.secretKey, BACKUP_CONTEXT)),
  encSalt: bytesToHex(sealWithNonce(contentKey, utf8ToBytes(salt), BACKUP_CONTEXT)),
});

/**
 * Decrypts a backup. Throws DECRYPT_FAILED if `contentKey` was derived from a wrong password or a
 * wrong `wrapKey`.
 */
export function openBackup(
  { encBlob, encSalt }: SealedBackup,
  contentKey: Uint8Array,
): { ik: KeyPair; salt: string } {
  const secretKey = openPart(encBlob, contentKey);
  if (secretKey.length !== IDENTITY_KEY_LENGTH) {
    throw new CryptoError('INVALID_INPUT', 'enc_blob 明文长度非法。');
  }
  const { publicKey } = primitives.ed25519.keyPairFromSeed(secretKey);
  return { ik: { secretKey, publicKey }, salt: utf8Decode(openPart(encSalt, contentKey)) };
}

const openPart = (sealed: string, contentKey: Uint8Array): Uint8Array =>
  openWithNonce(contentKey, hexToBytes(sealed), {
    associatedData: BACKUP_CONTEXT,
    tooShort: 'backup 密文长度非法。',
  });

/**
 * Derives the key for the password hint. It doesn't depend on the password, so that users who have
 * forgotten it can still read the hint.
 */
export const deriveHintKey = (wrapKey: Uint8Array): Uint8Array =>
  deriveKey(wrapKey, { info: 'hint-key:v1' });

/** Encrypts the hint for a two-step password. `associatedText` binds the hint to its backup. */
export const sealHint = (hintKey: Uint8Array, hint: string, associatedText: string): string =>
  sealText(hintKey, hint, associatedText);

export const openHint = (hintKey: Uint8Array, sealed: string, associatedText: string): string =>
  openText(hintKey, sealed, associatedText, {
    field: 'hint_enc',
    code: 'HINT_DECRYPT_FAILED',
    message: '口令提示解密失败（HintKey / 本人 DID 不匹配或密文被篡改）：',
  });
