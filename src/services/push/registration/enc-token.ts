import { concatBytes, hexToBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { type Did, didHex } from '@/lib/did';
import { sealToBox } from '@/services/crypto/sealed-box';

const PUSH_KEY_BYTES = 32;
const KEY_ID_BYTES = 4;

interface TokenParts {
  keyId: number;
  /** The push service's public key, which the identity's store has given. */
  pubkey: Uint8Array;
  did: Did;
  deviceId: string;
  token: string;
}

/**
 * Encrypts a push token so that only the push service can read it. The result is `keyId` in 4
 * bytes, and a sealed box with the identity (16 bytes), the device (16 bytes) and the token.
 */
export function buildEncToken({ keyId, pubkey, did, deviceId, token }: TokenParts): Uint8Array {
  if (!Number.isInteger(keyId) || keyId < 0 || keyId > 0xffffffff) {
    throw new Error(`[push] key_id 不合法(需 uint32):${keyId}`);
  }
  const { length = 0 } = pubkey ?? {};
  if (length !== PUSH_KEY_BYTES) {
    throw new Error(`[push] 推送公钥长度错(需 32B,实为 ${length}B)`);
  }
  if (!token) {
    throw new Error(
      '[push] 设备 token 为空,拒绝封装 —— 空 token 登记上去等于每条推送投给一个死地址',
    );
  }
  const owner = idBytes(didHex(did), `[push] DID 不是 16B:${JSON.stringify(did)}`);
  const device = idBytes(deviceId, `[push] device_id 不是 16B:${JSON.stringify(deviceId)}`);
  const head = new Uint8Array(KEY_ID_BYTES);
  new DataView(head.buffer).setUint32(0, keyId);
  return concatBytes(head, sealToBox(pubkey, concatBytes(owner, device, utf8ToBytes(token))));
}

export function readEncTokenKeyId(encToken: Uint8Array): number {
  if (encToken.length < KEY_ID_BYTES) throw new Error('[push] enc_token 过短,读不出 key_id');
  return new DataView(encToken.buffer, encToken.byteOffset).getUint32(0);
}

function idBytes(digits: string, failure: string): Uint8Array {
  if (!/^[0-9a-f]{32}$/i.test(digits)) throw new Error(failure);
  return hexToBytes(digits.toLowerCase());
}
