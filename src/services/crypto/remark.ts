import { openText, sealText } from './nonce-seal';
import { deriveKey, type KeyPair } from './primitives';

/**
 * Derives the account data key, which encrypts what an identity keeps on servers for itself. All
 * its devices have the key, but no server does.
 */
export const deriveRemarkKey = (accountIk: KeyPair): Uint8Array =>
  deriveKey(accountIk.secretKey, { info: 'remark-key:v1' });

/**
 * Encrypts a text that the identity keeps on servers for itself. `associatedText` says what the
 * text belongs to, and must be the same for decrypting it.
 */
export const sealRemark = (key: Uint8Array, text: string, associatedText: string): string =>
  sealText(key, text, associatedText);

export const openRemark = (key: Uint8Array, sealed: string, associatedText: string): string =>
  openText(key, sealed, associatedText, {
    field: 'remark_enc',
    code: 'REMARK_DECRYPT_FAILED',
    message: '备注解密失败（PDK / 对端 DID 不匹配或密文被篡改）：',
  });
