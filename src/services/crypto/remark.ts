import { openText, sealText } from './nonce-seal';
import { deriveKey, type KeyPair } from './primitives';

/** The account data key: every device of the identity has it, no server does. */
export const deriveRemarkKey = (accountIk: KeyPair): Uint8Array =>
  deriveKey(accountIk.secretKey, { info: 'remark-key:v1' });

/** The last argument ties the text to what it is about. */
export const sealRemark = (key: Uint8Array, text: string, associatedText: string): string =>
  sealText(key, text, associatedText);

export const openRemark = (key: Uint8Array, sealed: string, associatedText: string): string =>
  openText(key, sealed, associatedText, {
    field: 'remark_enc',
    code: 'REMARK_DECRYPT_FAILED',
    message: '备注解密失败（PDK / 对端 DID 不匹配或密文被篡改）：',
  });
