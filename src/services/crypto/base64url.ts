import { encodeBits } from './bit-text';
import { CryptoError } from './errors';

const ALPHABET = 'ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_';

export const base64UrlEncode = (bytes: Uint8Array): string => encodeBits(bytes, ALPHABET);

/** Throws if the text contains padding, or the characters "+" or "/". */
export function base64UrlDecode(text: string): Uint8Array {
  if (text.length % 4 === 1) {
    throw new CryptoError('INVALID_INPUT', `base64url 长度非法（len % 4 === 1）：${text.length}。`);
  }
  const bytes = new Uint8Array(Math.floor((text.length * 6) / 8));
  let length = 0;
  let bits = 0;
  let bitCount = 0;

  for (const character of text) {
    const value = ALPHABET.indexOf(character);
    if (value < 0) {
      throw new CryptoError(
        'INVALID_INPUT',
        `base64url 含非法字符：${JSON.stringify(character)}。`,
      );
    }
    bits = ((bits << 6) | value) & 0xffff;
    bitCount += 6;
    if (bitCount >= 8) {
      bitCount -= 8;
      bytes[length++] = bits >> bitCount;
    }
  }
  return bytes;
}
