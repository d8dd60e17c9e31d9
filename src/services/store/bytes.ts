import { numberToBytesBE } from '@noble/curves/utils.js';
import { bytesToHex, hexToBytes, utf8ToBytes } from '@noble/hashes/utils.js';

// Conversions between bytes, hex, base64, text and numbers.

export {
  bytesToHex,
  bytesToHex as toHex,
  concatBytes as concatU8,
  utf8ToBytes as utf8,
} from '@noble/hashes/utils.js';

/**
 * Bytes are converted in pieces of this size, because a function takes a limited number of
 * arguments. The size is divisible by three, so that the base64 of the pieces can be joined.
 */
const PIECE_BYTES = 3 * 8192;

/** Decodes an address or signature of a wallet, which may begin with "0x". */
export const walletHexToBytes = (hex: string): Uint8Array => hexToBytes(hex.replace(/^0x/i, ''));

/** Whole files are converted with this function and `b64ToBytes`, so both must be fast. */
export function bytesToB64(bytes: Uint8Array): string {
  const pieces: string[] = [];
  for (let start = 0; start < bytes.length; start += PIECE_BYTES) {
    // `apply` accepts any list, although its type asks for an array. A conversion would be slow.
    const piece = bytes.subarray(start, start + PIECE_BYTES) as unknown as number[];
    pieces.push(btoa(String.fromCharCode.apply(null, piece)));
  }
  return pieces.join('');
}

export function b64ToBytes(text: string): Uint8Array {
  const binary = atob(text);
  const bytes = new Uint8Array(binary.length);
  for (let place = 0; place < bytes.length; place += 1) bytes[place] = binary.charCodeAt(place);
  return bytes;
}

export const hexToB64 = (hex: string): string => bytesToB64(walletHexToBytes(hex));

export const b64ToHex = (text: string): string => bytesToHex(b64ToBytes(text));

export const utf8ToB64 = (text: string): string => bytesToB64(utf8ToBytes(text));

/**
 * Encodes a number in 8 bytes. Decimal texts are accepted too, because servers send 64-bit numbers
 * in this form.
 */
export function u64BE(value: number | bigint | string): Uint8Array {
  const bytes = new Uint8Array(8);
  new DataView(bytes.buffer).setBigUint64(0, BigInt(value));
  return bytes;
}

export const decToBytesBE = (decimal: string, width: number): Uint8Array =>
  numberToBytesBE(BigInt(decimal), width);

export const didBody = (did: string): string => did.replace(/^did:[a-z]+:/i, '');
