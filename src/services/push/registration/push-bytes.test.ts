import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import { expect, test } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { NOBODY } from '@/lib/received-values';
import { x25519KeyPair } from '@/services/crypto/primitives';
import { openSealedBox } from '@/services/crypto/sealed-box';
import { buildEncToken, readEncTokenKeyId } from './enc-token';
import { pushBindPutCanonical, pushTokenPutCanonical } from './push-gateway';

const BODY = '00112233445566778899aabbccddeeff';
const DID = canonicalDid(BODY);
const DEVICE = '000102030405060708090a0b0c0d0e0f';
const key = x25519KeyPair();
const parts = { keyId: 7, pubkey: key.publicKey, did: DID, deviceId: DEVICE, token: 'tökén' };

test('only who has the push key reads the token, and whose it is', () => {
  const sealed = buildEncToken(parts);
  expect(sealed).toHaveLength(84 + 7);
  expect(readEncTokenKeyId(sealed)).toBe(7);
  const opened = openSealedBox(key, sealed.subarray(4));
  expect(bytesToHex(opened.subarray(0, 32))).toBe(BODY + DEVICE);
  expect(new TextDecoder().decode(opened.subarray(32))).toBe('tökén');
});

test.each([
  [{ keyId: -1 }, 'key_id 不合法'],
  [{ keyId: 2 ** 32 }, 'key_id 不合法'],
  [{ pubkey: new Uint8Array(31) }, '实为 31B'],
  [{ token: '' }, 'token 为空'],
  [{ did: NOBODY }, 'DID 不是 16B:""'],
  [{ deviceId: '' }, 'device_id 不是 16B:""'],
])('no token is made from %o', (wrong, message) => {
  expect(() => buildEncToken({ ...parts, ...wrong })).toThrow(message);
});

test('what is signed is laid out as the stores expect', () => {
  expect(bytesToHex(pushTokenPutCanonical(DID, DEVICE, 1, 1_700_000_000_000))).toBe(
    `7175656e64613a707573682d746f6b656e2d7075743a7631${BODY}${DEVICE}00000000000000010000018bcfe56800`,
  );
  const [address, signPub] = [new Uint8Array(32).fill(1), new Uint8Array(32).fill(2)];
  const bind = pushBindPutCanonical(address, signPub, hexToBytes(DEVICE), 1);
  expect(bytesToHex(bind)).toBe(
    `${Buffer.from('quenda:push-bind-put:v1').toString('hex')}${'01'.repeat(32)}${'02'.repeat(32)}${DEVICE}0000000000000001`,
  );
  expect(() => pushBindPutCanonical(address, signPub, signPub, 1)).toThrow('dev_tag 需 16B');
});
