import type * as Phones from './base64';

/**
 * How many bytes are converted at a time. The number is a multiple of three, so that the base64
 * texts can be joined, and small enough to pass the bytes as function arguments.
 */
const PIECE_BYTES = 3 * 8192;

export const toBase64: typeof Phones.toBase64 = (bytes) => {
  const pieces: string[] = [];
  for (let at = 0; at < bytes.length; at += PIECE_BYTES)
    pieces.push(btoa(String.fromCharCode(...bytes.subarray(at, at + PIECE_BYTES))));
  return pieces.join('');
};

export const fromBase64: typeof Phones.fromBase64 = (text) => {
  const binary = atob(text);
  const bytes = new Uint8Array(binary.length);
  for (let at = 0; at < binary.length; at++) bytes[at] = binary.charCodeAt(at);
  return bytes;
};
