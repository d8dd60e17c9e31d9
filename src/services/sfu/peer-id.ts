/**
 * The id of a media server, which contains its public key: a multihash with code 0 ("not hashed")
 * around a key record of two fields, type and key. As text it is written in base58.
 */

import { fromString } from 'uint8arrays/from-string';
import { toString as toText } from 'uint8arrays/to-string';
import { Reader } from '@/services/wire/wire-io';

const ED25519 = 1;
const ED25519_PUB_LEN = 32;
const MAX_NUMBER_BYTES = 5;

export class PeerIdError extends Error {
  override name = 'PeerIdError';
}

export const base58Encode = (bytes: Uint8Array): string => toText(bytes, 'base58btc') || '1';

export function base58Decode(text: string): Uint8Array {
  const [stranger] = /[^1-9A-HJ-NP-Za-km-z]/u.exec(text) ?? [];
  if (stranger) throw new PeerIdError(`base58btc 含非法字符 ${JSON.stringify(stranger)}`);
  return fromString(text, 'base58btc');
}

/** Fails if the id contains another kind of key, or only the hash of a key. */
export function peerIdToEd25519Pub(peerId: string): Uint8Array {
  const bytes = base58Decode(peerId);
  if (bytes.length === 0) throw new PeerIdError('PeerID 为空');
  const { value: code, end } = readNumber(bytes, 0);
  if (code !== 0) {
    throw new PeerIdError(
      `PeerID 的 multihash code=0x${code.toString(16)},不是 identity(0x00)。⇒ 该节点身份不是 Ed25519(公钥 ≤42B 才用 identity),公钥不内嵌在 PeerID 里,无法据此验签。节点身份必须是 Ed25519。`,
    );
  }
  const { value: declared, end: start } = readNumber(bytes, end);
  const digest = bytes.subarray(start);
  if (digest.length !== declared) {
    throw new PeerIdError(`multihash 长度不符:声明 ${declared},实际 ${digest.length}`);
  }

  const { type, key } = readKey(new Reader(digest));
  if (type !== ED25519) throw new PeerIdError(`PeerID 内嵌公钥的 key_type=${type},不是 Ed25519(1)`);
  if (key.length !== ED25519_PUB_LEN) {
    throw new PeerIdError(`PeerID 内嵌公钥长度 ${key.length},应为 ${ED25519_PUB_LEN}`);
  }
  return key;
}

/** Reads a number of variable length: seven bits in each byte, the lowest first. */
function readNumber(bytes: Uint8Array, start: number): { value: number; end: number } {
  let value = 0;
  for (let place = 0; place < MAX_NUMBER_BYTES; place += 1) {
    const byte = bytes[start + place];
    if (byte === undefined) throw new PeerIdError('multihash 截断(varint 未结束)');
    value += (byte & 127) * 128 ** place;
    if (byte < 128) return { value, end: start + place + 1 };
  }
  throw new PeerIdError('multihash varint 过长');
}

function readKey(reader: Reader): { type: number | undefined; key: Uint8Array } {
  let type: number | undefined;
  let key = new Uint8Array();
  while (!reader.eof) {
    const { field, type: wireType } = reader.tag();
    if (field === 1 && wireType === 0) type = reader.uint();
    else if (field === 2 && wireType === 2) key = Uint8Array.from(reader.bytes());
    else reader.skip(wireType);
  }
  return { type, key };
}
