import type * as Phones from './base64';

export const toBase64: typeof Phones.toBase64 = ({ buffer, byteOffset, length }) =>
  Buffer.from(buffer, byteOffset, length).toString('base64');

export const fromBase64: typeof Phones.fromBase64 = (text) =>
  Uint8Array.from(atob(text), (character) => character.charCodeAt(0));
