import { bytesToHex, hexToBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { primitives } from '@/platform/primitives';
import { WRAP_KEY_LENGTH } from './constants';
import { CryptoError } from './errors';
import { openText, openWithNonce, sealText, sealWithNonce } from './nonce-seal';
import { deriveKey, type KeyPair, randomBytes } from './primitives';
import { utf8Decode } from './utf8';

const IDENTITY_KEY_LENGTH = 32;
const BACKUP_CONTEXT = utf8ToBytes('backup:v1');

/** What brings an identity back on a new device. Both are hex. */
export interface SealedBackup {
  /** The account key. */
  encBlob: string;
  /** The salt from which the account seed was made. */
  encSalt: string;
}

export const generateWrapKey = (): Uint8Array => randomBytes(WRAP_KEY_LENGTH);

/** The label is the two-step password exactly as it was typed, or empty without one. */
export const deriveContentKey = (wrapKey: Uint8Array, label: string): Uint8Array =>
  deriveKey(wrapKey, { salt: utf8ToBytes(label), info: 'content-key:v1', length: WRAP_KEY_LENGTH });

export const sealBackup = (ik: KeyPair, salt: string, contentKey: Uint8Array): SealedBackup => ({
  encBlob: bytesToHex(sealWithNonce(contentKey, ik.secretKey, BACKUP_CONTEXT)),
  encSalt: bytesToHex(sealWithNonce(contentKey, utf8ToBytes(salt), BACKUP_CONTEXT)),
});

/** DECRYPT_FAILED means: another password, or none where there should be one. */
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

/** Doesn't depend on the password, or the hint couldn't be read by who has forgotten it. */
export const deriveHintKey = (wrapKey: Uint8Array): Uint8Array =>
  deriveKey(wrapKey, { info: 'hint-key:v1' });

/** The last argument ties the hint to its backup. */
export const sealHint = (hintKey: Uint8Array, hint: string, associatedText: string): string =>
  sealText(hintKey, hint, associatedText);

export const openHint = (hintKey: Uint8Array, sealed: string, associatedText: string): string =>
  openText(hintKey, sealed, associatedText, {
    field: 'hint_enc',
    code: 'HINT_DECRYPT_FAILED',
    message: '口令提示解密失败（HintKey / 本人 DID 不匹配或密文被篡改）：',
  });
