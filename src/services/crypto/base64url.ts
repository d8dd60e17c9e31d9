import { b64ToBytes, bytesToB64 } from '@/services/store/bytes';
import { CryptoError } from './errors';

/** Encodes bytes in base64 with "-" and "_" instead of "+" and "/", and without padding. */
export const base64UrlEncode = (bytes: Uint8Array): string =>
  bytesToB64(bytes).replaceAll('+', '-').replaceAll('/', '_').replaceAll('=', '');

/** Throws if the text contains padding, or the characters "+" or "/". */
export function base64UrlDecode(text: string): Uint8Array {
  if (text.length % 4 === 1) {
    throw new CryptoError('INVALID_INPUT', `base64url 长度非法（len % 4 === 1）：${text.length}。`);
  }
  const wrong = text.match(/[^\w-]/u);
  if (wrong) {
    throw new CryptoError('INVALID_INPUT', `base64url 含非法字符：${JSON.stringify(wrong[0])}。`);
  }
  return b64ToBytes(text.replaceAll('-', '+').replaceAll('_', '/'));
}
