import { numberToBytesBE } from '@noble/curves/utils.js';
import { concatBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { primitives } from '@/platform/primitives';
import { signPayload } from './account-keys';
import { CryptoError } from './errors';
import type { KeyPair } from './primitives';

// Signed data that tells a translation server who requests a translation, with
// only a hash of the text:
//
//     tag, DID (16), time (8), nonce (16), fields (length in 1 byte, text), SHA-256 of the text (32)
//
// The fields are the codes of both languages. In requests to the proxy for other translation
// services, "thirdparty" comes before them.

const ID_LENGTH = 16;
const MAX_TIME = 2n ** 64n - 1n;
const MAX_FIELD_BYTES = 255;

export const translateSignBytes = (
  did: Uint8Array,
  ts: bigint,
  nonce: Uint8Array,
  firstLanguage: string,
  secondLanguage: string,
  text: string,
): Uint8Array =>
  signBytes({
    tag: 'quenda:translate:v1',
    head: [did, ts, nonce],
    fields: [firstLanguage, secondLanguage],
    tooLong: '语种码过长（>255 字节）：',
    text,
  });

export const signTranslateRequest = (
  signer: KeyPair,
  ...request: Parameters<typeof translateSignBytes>
): Uint8Array => signPayload(signer, translateSignBytes(...request));

export const thirdpartyTranslateSignBytes = (
  did: Uint8Array,
  ts: bigint,
  nonce: Uint8Array,
  firstField: string,
  secondField: string,
  thirdField: string,
  text: string,
): Uint8Array =>
  signBytes({
    tag: 'quenda:tp:translate:v1',
    head: [did, ts, nonce],
    fields: [firstField, secondField, thirdField],
    tooLong: '长度前缀字段过长（>255 字节）：',
    text,
  });

export const signThirdpartyTranslateRequest = (
  signer: KeyPair,
  ...request: Parameters<typeof thirdpartyTranslateSignBytes>
): Uint8Array => signPayload(signer, thirdpartyTranslateSignBytes(...request));

interface Layout {
  tag: string;
  head: [did: Uint8Array, ts: bigint, nonce: Uint8Array];
  fields: string[];
  /**
   * The start of the error message for a field whose length doesn't fit into one byte. The field's
   * text is appended.
   */
  tooLong: string;
  text: string;
}

function signBytes({ tag, head: [did, ts, nonce], fields, tooLong, text }: Layout): Uint8Array {
  requireId('did', did);
  requireId('nonce', nonce);
  if (ts < 0n || ts > MAX_TIME) {
    throw new CryptoError('INVALID_INPUT', `ts 超出 uint64 范围：${ts}。`);
  }
  const prefixed = fields.map((field) => {
    const bytes = utf8ToBytes(field);
    if (bytes.length > MAX_FIELD_BYTES) {
      throw new CryptoError('INVALID_INPUT', `${tooLong}${field}。`);
    }
    return concatBytes(Uint8Array.of(bytes.length), bytes);
  });
  return concatBytes(
    utf8ToBytes(tag),
    did,
    numberToBytesBE(ts, 8),
    nonce,
    ...prefixed,
    primitives.sha256(utf8ToBytes(text)),
  );
}

function requireId(name: string, { length }: Uint8Array): void {
  if (length !== ID_LENGTH) {
    throw new CryptoError('INVALID_INPUT', `${name} 必须为 16 字节，实为 ${length}。`);
  }
}
